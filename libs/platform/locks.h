// Locks between processes. Each falls with the process that holds it, however that ends.
#pragma once
#include "base/clock.h"
#include "base/result.h"

namespace qz::platform {

// Locks an open file or folder against everybody else who locks it, until `handle` is closed.
// Waits at most `limit`, then fails with `in_use`.
Result<> lock_open(int handle, Clock::duration limit = {});

}  // namespace qz::platform
