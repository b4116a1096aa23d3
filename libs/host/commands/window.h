// What a program of this PC must know of the host at its start, and again when it was told to begin anew.
#pragma once
#include "host/host.h"

namespace qz::host {

// Tells all programs anew whether this PC has an access password, and its number.
void greet_again(Host& host);

// The sessions and requests on this PC, for the Client program of whoever is at the screen.
void show_incoming(const Host& host, Program& program);
// Who comes to the screen learns who works on this PC. For a clock of 500 ms.
void follow_screen(Host& host);

event::LinkState link_state(const Host& host);

}  // namespace qz::host
