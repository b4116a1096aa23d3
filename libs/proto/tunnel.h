// TCP connections carried through a session (channel 10).
#pragma once
#include <string>
#include <variant>

#include "proto/pack.h"

namespace qz::proto {

namespace tunnel {

using Id = std::uint32_t;  // number of a tunnel within its session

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

}  // namespace tunnel

using TunnelMsg = std::variant<tunnel::Open, tunnel::Opened, tunnel::Abort, tunnel::Data, tunnel::Ack, tunnel::Close,
                               tunnel::OpenX, tunnel::OpenedX, tunnel::Fin, tunnel::FinAck>;

// Each gives nothing when the message breaks one of the limits above.
std::optional<Bytes> pack_tunnel(const TunnelMsg& message);
std::optional<TunnelMsg> unpack_tunnel(ByteView payload);

}  // namespace qz::proto
