// What the control server tells this PC on its own.
#pragma once
#include "host/host.h"

namespace qz::host {

// Leads the paths of sessions, and takes or refuses the requests of specialists.
Task<> route_push(Host& host, proto::Wire push);

}  // namespace qz::host
