#include "link/path.h"

#include "diag/tasks.h"
#include "link/path_state.h"
#include "link/video_writer.h"
#include "proto/video.h"

namespace qz::link {
namespace {

constexpr std::size_t max_datagram = 1400;
constexpr unsigned packets_in_a_row = 16;  // then the loop's other work gets its turn

ReceiveCounters counters;

}  // namespace

const ReceiveCounters& receive_counters() { return counters; }

Lane lane_of(proto::Channel channel) {
    using enum proto::Channel;
    switch (channel) {
        case video:
        case parity:
            return Lane::video;
        case clipboard:
        case legacy_files:
        case disk:
        case tunnel:
            return Lane::bulk;
        default:
            return Lane::urgent;
    }
}

PathFollower::PathFollower(std::shared_ptr<State> state) : state_(std::move(state)) {}
PathFollower::PathFollower(PathFollower&&) noexcept = default;
PathFollower& PathFollower::operator=(PathFollower&& other) noexcept {
    std::swap(state_, other.state_);
    return *this;
}
PathFollower::~PathFollower() {
    if (state_) state_->close();
}

PathFollower::PathFollower(Loop& loop, PathSetup setup) : state_(std::make_shared<State>(loop, std::move(setup))) {}

PathFollower PathFollower::lan(UdpSocket socket, const Endpoint& peer, std::string session_id, const Key32& session_key,
                               bool is_initiator) {
    auto& loop = static_cast<Loop&>(asio::query(socket.get_executor(), asio::execution::context));
    const auto state = std::make_shared<State>(loop, PathSetup{.is_initiator = is_initiator});
    state->open_socket(std::move(socket));
    state->session_id = std::move(session_id);
    state->peer.set_candidates({peer});
    state->set_key(session_key);
    state->road = State::Road::works;
    return PathFollower(state);
}

void PathFollower::State::close() {
    closed = true;
    own_writer.reset();
    relay.reset();
    if (!repeating) socket.reset();  // the last words may be under way
    sealer.reset();
    agreement.reset();
    wake();
}

void PathFollower::State::open_socket(UdpSocket bound) {
    socket = DatagramSocket::make(std::move(bound), [weak = weak_from_this()] {
        if (const auto state = weak.lock()) state->wake();
    });
}

void PathFollower::State::set_key(const Key32& key) {
    replay.clear();
    said.clear();
    sealer.emplace(proto::SessionCipher(key, as_bytes(session_id)), std::uint8_t(setup.is_initiator));
}

Task<bool> PathFollower::receive(PathPacket& packet) {
    const auto state = state_;
    if (++state->packets % packets_in_a_row == 0)
        co_await asio::post(co_await asio::this_coro::executor, asio::use_awaitable);
    while (!state->closed) {
        if (state->next_packet(packet)) co_return true;
        co_await state->news.async_wait(as_value);
    }
    co_return false;
}

bool PathFollower::State::next_packet(PathPacket& packet) {
    relay_first = !relay_first;
    for (const bool from_relay : {relay_first, !relay_first}) {
        if (from_relay && relay && relay->next_body(packet.data)) {
            packet.kind = PathPacket::Kind::relay_body;
            ++counters.relay_bodies;
            counters.relay_bytes += packet.data.size();
            return true;
        }
        if (!from_relay && socket && socket->receive(packet.data, packet.from)) {
            packet.kind = PathPacket::Kind::datagram;
            return true;
        }
    }
    if ((relay && relay->lost()) || (socket && socket->failed())) road = Road::lost;
    const bool lost = road >= Road::silent;
    if (std::exchange(loss_told, lost) || !lost) return false;
    packet.kind = PathPacket::Kind::path_gone;
    return true;
}

void PathFollower::take_for_lost() {
    state_->road = State::Road::silent;
    state_->wake();
}

std::optional<PathFollower::Opened> PathFollower::take_channel(const PathPacket& packet, Bytes& plain) {
    if (packet.kind == PathPacket::Kind::datagram)
        if (const auto probe = read_probe(packet.data)) {
            if (probe->session_id == state_->session_id) state_->on_probe(*probe, packet.from);
            return std::nullopt;
        }
    auto opened = state_->open(packet.data, plain);
    if (!opened) return opened;
    std::optional<std::uint64_t> token;
    if (packet.kind == PathPacket::Kind::datagram && state_->socket)
        token = state_->peer.opened(packet.from, packet.data.size(), challenge_size(state_->session_id), Clock::now());
    if (token) state_->socket->send(packet.from, encode_probe({Probe::challenge, *token, state_->session_id}));
    state_->note_heard(token.has_value());
    return opened;
}

std::optional<PathFollower::Opened> PathFollower::take_channel(ByteView datagram, Bytes& plain) {
    return state_->open(datagram, plain);
}

std::optional<PathFollower::Opened> PathFollower::State::open(ByteView datagram, Bytes& plain) {
    if (!sealer) return std::nullopt;
    const auto header = sealer->cipher.open_into(datagram, plain);
    if (!header) {
        ++counters.unreadable;
        return std::nullopt;
    }
    if (header->direction == sealer->direction || !replay[header->channel].accept(header->counter)) {
        counters.repeated += relay != nullptr;  // a direct road gets copies on purpose
        return std::nullopt;
    }
    return Opened{header->channel, plain, header->counter};
}

void PathFollower::State::on_probe(const Probe& probe, const Endpoint& from) {
    const auto answer = [&](Probe::Kind kind) {
        if (socket) socket->send(from, encode_probe({kind, probe.token, session_id}));
    };
    switch (probe.kind) {
        case Probe::probe:
            return answer(Probe::probe_reply);
        case Probe::probe_reply:
            peer.answered(from, Clock::now());
            return note_heard();
        case Probe::challenge:
            return answer(Probe::challenge_reply);
        case Probe::challenge_reply:
            if (blind.answered(probe.token, Clock::now())) return note_heard();
            return peer.challenge_answered(from, probe.token, Clock::now());
    }
}

bool PathFollower::send_channel(proto::Channel channel, ByteView payload) {
    return can_send() && !state_->others_first(channel) && state_->seal(channel, payload) &&
           state_->dispatch(channel, state_->sealed);
}

bool PathFollower::State::seal(proto::Channel channel, ByteView payload) {
    return !payload.empty() && sealer && (socket || searches) && sealer->seal(channel, payload, sealed) &&
           sealed.size() <= max_datagram;
}

bool PathFollower::State::dispatch(proto::Channel channel, ByteView datagram) {
    bool sent = false;
    const auto when = lane_of(channel) == Lane::bulk ? DatagramSocket::When::with_others : DatagramSocket::When::now;
    if (socket)
        for (const auto& target : peer.targets(Clock::now())) sent |= socket->send(target, datagram, when);
    if (relay) sent |= relay->send(lane_of(channel), datagram);
    return sent;
}

bool PathFollower::send_control(const proto::ControlMessage& message) {
    using namespace proto::control;
    const SecretBytes payload(proto::pack(message));  // may be a password
    const bool passing = std::holds_alternative<QualityProbe>(message) ||
                         std::holds_alternative<QualityReply>(message) || std::holds_alternative<Closing>(message) ||
                         std::holds_alternative<Echo>(message);
    return passing ? send_channel(proto::Channel::control, payload.reveal())
                   : send_surely(proto::Channel::control, payload.reveal());
}

std::size_t PathFollower::bulk_room() const {
    if (state_->relay) return state_->relay->bulk_room();
    return state_->socket && live() ? state_->socket->room() / max_datagram : 0;
}

VideoWriter::Sent PathFollower::send_video(ByteView blob, bool key) {
    if (auto* writer = video_writer(); writer && state_->sealer) {
        return writer->send(blob, key, [this](proto::Channel channel, ByteView payload, Bytes& datagram) {
            return state_->sealer->seal(channel, payload, datagram);
        });
    }
    return {false, true};
}

VideoWriter* PathFollower::video_writer() {
    if (!can_send()) return nullptr;
    auto* writer = state_->relay ? state_->relay->video_writer() : nullptr;
    return writer ? writer : &state_->direct_writer();
}

VideoWriter& PathFollower::State::direct_writer() {
    if (!own_writer)
        own_writer.emplace(loop, VideoWriter::Road::direct, [this](ByteView datagram) -> Task<Result<>> {
            co_return dispatch(proto::Channel::video, datagram) ? Result<>() : fail("нет пути");
        });
    return *own_writer;
}

Bytes PathFollower::seal_for_server(ByteView payload) {
    Bytes sealed;
    if (payload.empty() || !state_->sealer || !state_->sealer->seal(proto::Channel::control, payload, sealed))
        return {};
    return sealed;
}

bool PathFollower::keyed() const { return state_->sealer.has_value(); }
bool PathFollower::is_initiator() const { return state_->setup.is_initiator; }
bool PathFollower::can_send() const { return state_->socket || state_->relay; }
bool PathFollower::relayed() const { return state_->relay && state_->relay->video_writer(); }
bool PathFollower::live() const { return state_->road != State::Road::searched && can_send(); }
bool PathFollower::lost() const { return state_->road >= State::Road::silent; }
Instant PathFollower::heard() const { return state_->heard; }
bool PathFollower::opened() const { return state_->opened; }
void PathFollower::set_opened() { state_->opened = true; }
const std::optional<PathFollower::Proof>& PathFollower::proof() const { return state_->proof; }

}  // namespace qz::link
