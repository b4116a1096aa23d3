// The two clocks of the system. Most rules here are times, so tests move the clocks instead of sleeping.
#pragma once
#include <chrono>
#include <cstdint>

namespace qz {

using namespace std::chrono_literals;

// Monotonic, and running on while the PC sleeps.
struct Clock {
    using duration = std::chrono::nanoseconds;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<Clock>;
    static constexpr bool is_steady = true;
    static time_point now() noexcept;
};
using Instant = Clock::time_point;

// Time since `then`; an instant in the future counts as now.
inline Clock::duration elapsed(Instant then, Instant now = Clock::now()) {
    return now > then ? now - then : Clock::duration::zero();
}

using WallTime = std::chrono::system_clock::time_point;
WallTime wall_now();
std::int64_t unix_seconds(WallTime time = wall_now());
std::int64_t unix_millis(WallTime time = wall_now());

// For tests: moves both clocks of this process on. Timers that become due fire after wake_timers (loop.h).
void advance_clock(Clock::duration by);

}  // namespace qz
