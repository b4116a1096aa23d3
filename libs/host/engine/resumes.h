// Sessions of the specialist that come back by themselves, after the server was away or the other PC has restarted.
#pragma once
#include "host/host.h"

namespace qz::host {

// Works on the planned resumes, one at a time. For a clock of 500 ms.
void try_resume(Host& host);

// Once the device that answers has proved itself. What goes on by itself does so with the same one alone.
void go_on(Host& host, Seat& seat);

}  // namespace qz::host
