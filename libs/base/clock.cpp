#include "base/clock.h"

#include <time.h>

#include <atomic>

namespace qz {
namespace {
std::atomic<std::int64_t> moved{0};
}

Instant Clock::now() noexcept {
    timespec t;
    clock_gettime(CLOCK_BOOTTIME, &t);
    return Instant(std::chrono::seconds(t.tv_sec) + duration(t.tv_nsec + moved.load(std::memory_order_relaxed)));
}

WallTime wall_now() {
    return std::chrono::system_clock::now() + Clock::duration(moved.load(std::memory_order_relaxed));
}

std::int64_t unix_seconds(WallTime time) {
    return std::chrono::floor<std::chrono::seconds>(time.time_since_epoch()).count();
}

std::int64_t unix_millis(WallTime time) {
    return std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch()).count();
}

void advance_clock(Clock::duration by) { moved += by.count(); }

}  // namespace qz
