// What went through the sessions, in the log.
#pragma once
#include "host/host.h"

namespace qz::host {

// A line for each sum that has changed since the last call. The first call only notes them.
void log_traffic(Host& host);

}  // namespace qz::host
