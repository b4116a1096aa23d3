// Sessions of the specialist that come back by themselves, after the server was away or the other PC has restarted.
#pragma once
#include "host/host.h"

namespace qz::host {

// Works on the planned resumes, one at a time. For a clock of 500 ms.
void try_resume(Host& host);

}  // namespace qz::host
