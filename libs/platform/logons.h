// Who is logged on at this PC, as the system itself has it. The service manager keeps it in the table that all programs
// read (platform/sessions.h).
#pragma once
#include "platform/sessions.h"

namespace qz::platform {

std::optional<std::vector<Session>> read_logons();  // nothing where the system keeps no record

}  // namespace qz::platform
