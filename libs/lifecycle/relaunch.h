// Opens the windows again that an installation closed: each for its own person, and none twice.
#pragma once
#include <stop_token>

#include "base/result.h"
#include "platform/places.h"

namespace qz::lifecycle {

// Goes once through the plan that the installer left in the state folder. True while there is more to do.
Result<bool> relaunch_windows(const platform::Path& state_dir);

// Does so until nothing is left to do, or it is told to stop. An installer closes windows only once it has stopped the
// service, so each service has one plan at most. Blocks.
void finish_relaunching_windows(const platform::Path& state_dir, const std::stop_token& stop);

}  // namespace qz::lifecycle
