// What each start of the host is told: built-in values, and the environment that overrides them.
#pragma once
#include <string_view>

#include "base/loop.h"
#include "host/seats/config.h"

namespace q_service {

qz::host::HostCfg cfg(std::optional<qz::asio::ip::tcp::endpoint> local_tcp, std::optional<std::string> pipe,
                      std::function<void(qz::asio::ip::tcp::endpoint)> tcp_ready);

// The name that a server at this address has when nobody says otherwise.
std::string server_name_for(std::string_view control);

}  // namespace q_service
