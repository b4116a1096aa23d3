// Locking the screen, signing out, restarting, switching off.
#pragma once
#include "base/result.h"

namespace qz::platform {

enum class PowerAction { lock, sign_out, restart, power_off };

enum class PowerOutcome {
    done,
    unconfirmed,  // the desktop took the order to lock and doesn't say that it is locked: perhaps it has no screen lock
};

// Asks the system, without a question to anybody, and waits some seconds for a lock. Lock and sign-out mean the session
// at the PC's own screen; the sign-in screen counts as locked. Fails with the reason in words for the people here.
Result<PowerOutcome> request_power(PowerAction action);

}  // namespace qz::platform
