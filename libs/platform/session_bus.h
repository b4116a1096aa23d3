// The message bus of the person's desktop.
#pragma once
#include "base/clock.h"

namespace qz::platform {

// False when there is one that stays silent for so long. Qt would wait a minute for it.
bool session_bus_answers(Clock::duration limit);

}  // namespace qz::platform
