// Opens the windows again that an installation closed: each for its own person, and none twice.
#pragma once
#include <stop_token>

#include "base/result.h"
#include "platform/places.h"

namespace qz::lifecycle {

// Goes once through the plan that the installer left in the state folder. True while there is more to do.
Result<bool> relaunch_windows(const platform::Path& state_dir);

// Does so whenever there is a plan and no installer at work, until it is told to stop. Blocks.
void keep_relaunching_windows(const platform::Path& state_dir, const std::stop_token& stop);

}  // namespace qz::lifecycle
