// Service programs of earlier installations that still run beside the registered one: an update replaced their file, or
// their registration has gone.
#pragma once
#include "platform/processes.h"

namespace qz::lifecycle {

// Asks each of them to make room, and ends those that do. Only the log tells how it went. Blocks, for up to half a
// minute with each that doesn't answer.
void end_leftover_services();

}  // namespace qz::lifecycle
