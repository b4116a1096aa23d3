// Locking the screen, signing out, restarting, switching off.
#pragma once
#include "base/result.h"

namespace qz::platform {

enum class PowerAction { lock, sign_out, restart, power_off };

// Asks the system, without a question to anybody. Lock and sign-out mean the session at the PC's own screen. A desktop
// without a screen lock takes the order too, and stays open; the sign-in screen counts as locked. Fails with the reason
// in words for the people here.
Result<> request_power(PowerAction action);

}  // namespace qz::platform
