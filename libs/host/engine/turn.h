// The host at work: control items in their order, and the clocks of the data plane.
#pragma once
#include "host/host.h"
#include "lifecycle/installation_gate.h"

namespace qz::host {

// Starts both; they end with host.tasks. An installer that waits at the gate is let in between two sessions.
void start_turning(Host& host, lifecycle::InstallationGate& gate);

}  // namespace qz::host
