// Ends the service of this PC for good, so that its files can go.
#pragma once
#include "base/result.h"

namespace qz::lifecycle {

// Stops the registered services that are ours and takes their registrations away, then the service manager, and makes
// sure that no service program of the install folder is left running. One that isn't ours forbids it.
// Blocks. What was done before a failure stays done: it can be called again.
Result<> retire_services();

}  // namespace qz::lifecycle
