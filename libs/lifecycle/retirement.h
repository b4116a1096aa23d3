// Ends the service of this PC for good, so that its files can go.
#pragma once
#include "base/result.h"

namespace qz::lifecycle {

// Changes nothing. Fails when a service is registered under our names that isn't ours.
Result<> check_services();

// Stops the registered services and takes their registrations away, then the service manager. Blocks. What was done
// before a failure stays done: it can be called again.
Result<> retire_services();

}  // namespace qz::lifecycle
