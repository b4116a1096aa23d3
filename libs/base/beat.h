#pragma once
#include "base/clock.h"

namespace qz {

// How long a clock without haste waits for its next turn. All that wait so wake up together, and a PC at rest is left
// alone in between.
inline Clock::duration till_beat(Clock::duration period) { return period - Clock::now().time_since_epoch() % period; }

}  // namespace qz
