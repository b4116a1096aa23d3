// How a session is ended at this PC.
#pragma once
#include "host/host.h"

namespace qz::host {

// For the person here (Client), or for the specialist (Admin), who may work on this very PC.
void hang_up(Host& host, std::string session, Role who);

// The desktop itself shows the person that somebody watches, and he has ended that there. For a clock of 500 ms.
void follow_dismissal(Host& host);

}  // namespace qz::host
