// Taking the product off this PC: the service that is asked to do it must be the installed one.
#pragma once
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/files.h"

namespace q_service {

// The installation that is about to be removed, held so that nobody replaces or installs anything meanwhile.
struct Installation {
    qz::platform::Path folder, image;
    qz::platform::Handle held_folder, lock;
};
// Proves that `program` is the installed service and that all programs beside it are to be trusted.
qz::Result<Installation> hold_installation(const qz::platform::Path& program);

// The desktop program no longer starts when somebody signs in.
qz::Result<> delete_tray_run();

// The last step. The entry in the list of programs goes only when nothing went wrong before, so that the removal can
// be repeated from there.
qz::Result<> uninstall_outcome(const std::vector<std::string>& warnings);

// The whole removal. This build has none: it says what forbids one here, or that it can't, and changes nothing.
qz::Result<> remove_product();

}  // namespace q_service
