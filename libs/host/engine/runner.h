// Keeps the host running for as long as its task lives.
#pragma once
#include "base/loop.h"
#include "host/seats/config.h"
#include "lifecycle/installation_gate.h"

namespace qz::host {

// Ends only when it is cancelled. Answers installers that wait at the gate, and parks for good once it is sealed.
Task<> run_host(Loop& loop, Pool& pool, HostCfg cfg, lifecycle::InstallationGate& gate);

}  // namespace qz::host
