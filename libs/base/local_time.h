// Dates and times as the people at this PC read them.
#pragma once
#include <ctime>

#include "base/clock.h"

namespace qz {

// In the time zone that holds now: people change it while a service runs.
std::tm local_time(WallTime time = wall_now());

}  // namespace qz
