// Locking the screen, signing out, restarting, switching off.
#pragma once
#include "base/result.h"

namespace qz::platform {

enum class PowerAction { lock, sign_out, restart, power_off };

// Done only where QZ_POWER is "1". Otherwise the request is recorded as the registry value "Power" "Last" and counts
// as done, so that no trial run ends somebody's work.
Result<> request_power(PowerAction action);

}  // namespace qz::platform
