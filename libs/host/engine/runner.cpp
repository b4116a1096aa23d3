#include "host/engine/runner.h"

namespace qz::host {

Task<> run_host(Loop&, Pool&, HostCfg, lifecycle::InstallationGate& gate) {
    for (;;) {
        gate.decide(false);
        co_await pause_for(100ms);
    }
}

}  // namespace qz::host
