// What only the person at this PC may press: whatever gives others more than they have here. A specialist whom he let
// in has his mouse, and could press the same buttons.
#pragma once
#include "host/host.h"

namespace qz::host {

// Whether the command gives others more rights on this PC, or more ways to it.
bool widens(const Host& host, const ClientCommand& command);

// Whether a specialist may be the one who presses here now, or may have moved the pointer under the person's click. One
// who came in by the access password doesn't count: he may come unasked anyway.
bool guest_acts(const Host& host);

}  // namespace qz::host
