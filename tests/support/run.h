// Driving a loop from a test.
#pragma once
#include <chrono>

#include "base/loop.h"

namespace qz::test {

// Runs the loop until `done`; false when that takes longer than any test should.
bool run_until(Loop& loop, const auto& done) {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    loop.restart();
    while (!done()) {
        if (std::chrono::steady_clock::now() > limit) return false;
        loop.run_one_for(std::chrono::milliseconds(10));
        loop.restart();
    }
    return true;
}

}  // namespace qz::test
