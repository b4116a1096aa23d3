// The pipe on which an installer asks this process to make room for it. Only administrators reach it.
#pragma once
#include "base/loop.h"
#include "lifecycle/installation_gate.h"

namespace q_service {

// Ends once the gate is sealed, after the installer was told so; or with the reason why nobody can be served.
qz::Task<qz::Result<>> serve_barrier(qz::Loop& loop, qz::lifecycle::InstallationGate& gate);

}  // namespace q_service
