// Who is at the other end of a connection within this PC.
#pragma once
#include <cstdint>
#include <optional>

namespace qz::platform {

// Whose program connected from `peer_port` to our `port` at 127.0.0.1. Nothing once it has let go of the connection.
std::optional<std::uint32_t> user_at(std::uint16_t peer_port, std::uint16_t port);

}  // namespace qz::platform
