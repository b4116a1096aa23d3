// For what threads and programs do by themselves, in real time.
#pragma once
#include <chrono>
#include <thread>

namespace qz::test {

// Waits until it has happened; false when it takes too long.
bool soon(const auto& condition, std::chrono::duration<double> limit = std::chrono::seconds(60)) {
    using Real = std::chrono::steady_clock;
    for (const auto end = Real::now() + limit; Real::now() < end;
         std::this_thread::sleep_for(std::chrono::milliseconds(5)))
        if (condition()) return true;
    return condition();
}

}  // namespace qz::test
