#include "platform/sockets.h"

#include <fmt/format.h>

#include <fstream>
#include <sstream>

namespace qz::platform {

std::optional<std::uint32_t> user_at(std::uint16_t peer_port, std::uint16_t port) {
    const auto at = [](std::uint16_t port) { return fmt::format("0100007F:{:04X}", port); };
    std::ifstream connections("/proc/net/tcp");
    for (std::string line; std::getline(connections, line);) {
        std::istringstream fields(line);
        std::string number, from, to, state, queues, timer, retries, timeout;
        uid_t user{};
        std::uint64_t file{};
        if (fields >> number >> from >> to >> state >> queues >> timer >> retries >> user >> timeout >> file &&
            from == at(peer_port) && to == at(port))
            return file ? std::optional(user) : std::nullopt;
    }
    return {};
}

}  // namespace qz::platform
