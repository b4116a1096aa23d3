// Helpers: second runs of this program inside the session of the person at the PC, where a service has no screen, no
// input and no clipboard. A helper calls back at a loopback address and proves itself with the pass it was given.
#pragma once
#include <boost/asio/ip/tcp.hpp>
#include <string_view>

#include "platform/processes.h"

namespace qz::helpers {

enum class Helper { desktop, clipboard };

// Starts a helper in the console session, with the rights of the person there, or of the sign-in screen's own user. The
// clipboard helper is killed when the service ends.
Result<platform::Child> launch_session_helper(const boost::asio::ip::tcp::endpoint& address, std::string_view pass,
                                              Helper helper);

// Starts the desktop helper where it belongs: in this session when it has a screen, else in the console session.
Result<platform::Child> launch_desktop_helper(const boost::asio::ip::tcp::endpoint& address, std::string_view pass);

}  // namespace qz::helpers
