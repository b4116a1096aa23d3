// The host at work: control items in their order, and the clocks of the data plane.
#pragma once
#include "host/host.h"

namespace qz::host {

// Starts both; they end with host.tasks.
void start_turning(Host& host);

}  // namespace qz::host
