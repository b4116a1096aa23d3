// Who is at the other end of a connection within this PC.
#pragma once
#include <cstdint>

namespace qz::platform {

// The program that connected from `peer_port` to our `port` at 127.0.0.1 belongs to the user that this one runs as.
bool same_user_at(std::uint16_t peer_port, std::uint16_t port);

}  // namespace qz::platform
