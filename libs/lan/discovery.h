// Asking the local network: which PCs are there, and how one of them is doing.
#pragma once
#include <string>
#include <vector>

#include "channel/events.h"
#include "lan/addresses.h"

namespace qz::lan {

// All PCs that answer within about 1.5 s, sorted for display. `own` is this PC's listener, if it has one: it is left
// out.
Task<std::vector<event::LanHostInfo>> discover(std::optional<Endpoint> own);

// The state of the PC at an address or name. Fails after 2 s, with a text for the person who asked.
Task<Result<proto::DiagnosticsCard>> info(std::string target);

}  // namespace qz::lan
