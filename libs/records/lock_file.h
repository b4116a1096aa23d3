// A lock between the service and installers: a file that only the machine's own programs can open.
#pragma once
#include "platform/files.h"

namespace qz::records {

// Creates it if need be. The caller locks it (platform/locks.h).
Result<platform::Handle> open_lock_file(const platform::Path& file);

}  // namespace qz::records
