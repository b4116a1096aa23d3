// TCP connections carried through a session (channel 10).
#pragma once
#include <string>
#include <variant>
#include <vector>

#include "base/flow.h"
#include "proto/pack.h"

namespace qz::proto {

namespace tunnel {

using Id = std::uint32_t;  // number of a tunnel within its session
inline constexpr std::size_t data_size = 1000, piece_size = 1200;

struct Open {
    Id tunnel;
    std::string host;  // 1 to 253 bytes
    std::uint16_t port;
};
struct Opened {
    Id tunnel;
};
struct Abort {
    Id tunnel;
    std::string reason;  // at most 200 bytes
};
struct Data {
    Id tunnel;
    std::uint32_t seq;
    Bytes bytes;  // 1 to 1000
};
struct Ack {  // the sender may go up to `count`
    Id tunnel;
    std::uint32_t count;
};
struct Close {
    Id tunnel;
};
// The same with each direction closed by itself
struct OpenX {
    Id tunnel;
    std::string host;
    std::uint16_t port;
};
struct OpenedX {
    Id tunnel;
};
struct Fin {
    Id tunnel;
    std::uint32_t seq;
};
struct FinAck {
    Id tunnel;
    std::uint32_t seq;
};
// Only between PCs that both say that they take this; others drop it.
struct Takes {
    std::uint16_t tunnels;  // at once; 1 or more
    std::uint32_t ahead;    // pieces of a tunnel beyond its last Ack; 1 or more
};
struct Piece {             // as Data, but its arrival is told, and a lost one is sent again
    std::uint64_t number;  // of this message, over all tunnels
    Id tunnel;
    std::uint32_t seq;
    Bytes bytes;  // 1 to 1200: it must fit into a datagram on every road
};
struct Arrived {
    std::vector<Numbers> numbers;  // of pieces, the newest first; at most 32
};

}  // namespace tunnel

using TunnelMsg =
    std::variant<tunnel::Open, tunnel::Opened, tunnel::Abort, tunnel::Data, tunnel::Ack, tunnel::Close, tunnel::OpenX,
                 tunnel::OpenedX, tunnel::Fin, tunnel::FinAck, tunnel::Takes, tunnel::Piece, tunnel::Arrived>;

// Each gives nothing when the message breaks one of the limits above.
std::optional<Bytes> pack_tunnel(const TunnelMsg& message);
std::optional<TunnelMsg> unpack_tunnel(ByteView payload);

}  // namespace qz::proto
