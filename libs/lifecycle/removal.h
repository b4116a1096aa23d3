// Takes the product off this PC. The state folder stays.
#pragma once
#include "base/result.h"
#include "platform/files.h"

namespace qz::lifecycle {

// The installation that is about to be removed, held so that nobody replaces or installs anything meanwhile.
struct Installation {
    platform::Path folder;
    platform::Handle held_folder, lock;
};
// Proves that `program` is the installed service and that all programs beside it are to be trusted.
Result<Installation> hold_installation(const platform::Path& program);

// Ended at any moment, or after a failure, it can be repeated: the service program, which does it, and the entry in the
// menu from which people start it go last, and only when nothing else is left. Where the service program is missing, it
// takes away the registrations that have outlived it. Blocks.
Result<> remove_product();

}  // namespace qz::lifecycle
