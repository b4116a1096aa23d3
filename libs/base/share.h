#pragma once
#include <algorithm>

#include "base/clock.h"

namespace qz {

// What one of many, who could ask without end, may take of this PC: something at once, then as much as time brings.
class Share {
public:
    // `price`: for how long that is all that he gets. Gives how long he has to wait before anything more.
    Clock::duration take(Clock::duration price, Instant now = Clock::now()) {
        constexpr auto at_once = 3s;
        taken_ = std::max(taken_, now - at_once) + price;
        return elapsed(now, taken_);
    }
    // The same for what he gets now or not at all: then nothing is taken.
    bool may_take(Clock::duration price, Instant now = Clock::now()) {
        const auto before = taken_;
        if (take(price, now) == Clock::duration::zero()) return true;
        taken_ = before;
        return false;
    }

private:
    Instant taken_;
};

}  // namespace qz
