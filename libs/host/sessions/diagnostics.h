// The health of this PC in short, for specialists who ask for it.
#pragma once
#include "proto/host_facts.h"

namespace qz::host {

// Both may block for a quarter of a second: keep them off the loop thread.
proto::DiagnosticsCard collect_diagnostics();

struct Load {
    std::uint8_t percent;  // of all processors, since the last call
    std::uint64_t uptime_secs;
};
Load cpu_and_uptime();

}  // namespace qz::host
