#include "proto/tunnel.h"

#include "proto/compact.h"

namespace qz::proto {

namespace {

constexpr std::size_t max_payload = 1400;

bool between(std::size_t size, std::size_t least, std::size_t most) { return size >= least && size <= most; }

bool bounded(const tunnel::Open& open) { return between(open.host.size(), 1, 253); }
bool bounded(const tunnel::OpenX& open) { return between(open.host.size(), 1, 253); }
bool bounded(const tunnel::Abort& abort) { return abort.reason.size() <= 200; }
bool bounded(const tunnel::Data& data) { return between(data.bytes.size(), 1, tunnel::data_size); }
bool bounded(const tunnel::Takes& takes) { return takes.tunnels && takes.ahead; }
bool bounded(const tunnel::Piece& piece) { return between(piece.bytes.size(), 1, tunnel::piece_size); }
bool bounded(const tunnel::Arrived& arrived) { return arrived.numbers.size() <= 32; }
bool bounded(const auto&) { return true; }

bool bounded(const TunnelMsg& message) {
    return std::visit([](const auto& kind) { return bounded(kind); }, message);
}

}  // namespace

std::optional<Bytes> pack_tunnel(const TunnelMsg& message) {
    if (!bounded(message)) return {};
    return pack(message);
}

std::optional<TunnelMsg> unpack_tunnel(ByteView payload) {
    if (payload.size() > max_payload) return {};
    auto message = unpack<TunnelMsg>(payload);
    if (message && !bounded(*message)) message.reset();
    return message;
}

}  // namespace qz::proto
