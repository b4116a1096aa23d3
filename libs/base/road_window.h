// How many pieces may be on their way at once: they fill the road and make others, such as a session's pictures and
// input, wait hardly longer.
#pragma once
#include <cstddef>

#include "base/clock.h"

namespace qz {

struct RoadWindow {
    double size, least, most;
    bool starting = true;  // it grows until somebody would wait
    Clock::duration wait_allowed = std::chrono::milliseconds(20);

    // After each round: `best`, the shortest time there and back, with so many pieces `together`, beside that of an
    // empty road.
    void adapt(Clock::duration best, std::size_t together, Clock::duration empty, bool crowded);
};

}  // namespace qz
