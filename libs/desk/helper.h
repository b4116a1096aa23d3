// The desktop helper: this program once more, in the session of the person at the PC. It does the work of a desktop
// feed there, where a service has neither screen nor input.
#pragma once
#include <string>

namespace qz::desk {

// Serves the feed whose service listens at `address`, until that closes the connection. The pass comes in
// QZ_DESK_TOKEN.
void helper_main(const std::string& address);

}  // namespace qz::desk
