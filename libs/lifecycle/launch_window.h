// The desktop programs of this PC, started by the service in the session of the person who is to use them.
#pragma once
#include <string_view>

#include "base/result.h"
#include "platform/places.h"
#include "platform/window_identity.h"

namespace qz::lifecycle {

// Where the program lies that is the window of the person at this PC.
platform::Path client_window();

// Starts one of the installed desktop programs for `whose`, with that person's rights. Fails when another logon has
// taken the place of that one. With the code `no_memory` or `busy` it may work later.
Result<> launch_window_for(const platform::Path& program, const platform::WindowIdentity& whose);

}  // namespace qz::lifecycle
