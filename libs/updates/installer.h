// A fetched release is the installer of itself: this makes a program of it and starts it.
#pragma once
#include <string>

#include "lifecycle/install_report.h"
#include "platform/processes.h"
#include "updates/installed.h"
#include "updates/ready_update.h"

namespace qz::updates {

// A program in the install folder under a name of its own. What was written there is proven. Waits for the disk.
Result<platform::Path> make_installer(const platform::Path& state_dir, const ReadyUpdate& update,
                                      const Installed& present);
void delete_installers();  // that earlier updates left there

struct Installer {
    platform::Child process;  // outlives this service
    lifecycle::InstallReport report;
};
// `target` is the window that it opens in the end; may be empty.
Task<Result<Installer>> start_installer(const platform::Path& program, const std::string& target);

}  // namespace qz::updates
