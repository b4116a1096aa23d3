// Ports for what the test has opened by number.
#pragma once
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>

namespace qz::test {

// One that nobody else gets until this process ends, for TCP and UDP: one that the system had chosen would be somebody
// else's as soon as it is let go.
inline std::uint16_t free_port() {
    constexpr int first = 20000, count = 12000;  // the system chooses from higher ones
    const int held = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    for (int next = getpid();; ++next) {
        const auto port = std::uint16_t(first + next % count);
        const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {}, .sin_zero = {}};
        const auto take = [&](int by) {
            return bind(by, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
        };
        const int looks = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        const bool free = take(looks);  // a service may be left of a test that was killed
        close(looks);
        if (!free || !take(held)) continue;
        const int shared = 1;
        setsockopt(held, SOL_SOCKET, SO_REUSEADDR, &shared, sizeof(shared));  // only now: two tests can't both hold it
        return port;
    }
}

}  // namespace qz::test
