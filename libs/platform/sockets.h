// Who is at the other end of a connection within this PC.
#pragma once
#include <cstdint>
#include <optional>

namespace qz::platform {

// Whose program the socket is connected to, over IPv4. Nothing once it has let go of the connection.
std::optional<std::uint32_t> user_at_other_end(int socket);

}  // namespace qz::platform
