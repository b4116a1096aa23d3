// A fetched release is the installer of itself: this makes a program of it, starts it and follows it to its end.
#pragma once
#include <functional>
#include <string>

#include "lifecycle/install_report.h"
#include "lifecycle/installation_gate.h"
#include "platform/processes.h"
#include "updates/installed.h"
#include "updates/ready_update.h"

namespace qz::updates {

// A program in the install folder under a name of its own. What was written there is proven. Waits for the disk.
// Whoever has it made deletes it; one that a crash left there goes with the next installation.
Result<platform::Path> make_installer(const platform::Path& state_dir, const ReadyUpdate& update,
                                      const Installed& present);

struct Installer {
    platform::Child process;                    // outlives this service
    std::uint64_t attempt;                      // of the gate
    std::function<Task<std::string>()> reason;  // what it says about its failure; may be empty
};
// `target` is the window that it opens in the end; may be empty.
Task<Result<Installer>> start_installer(const platform::Path& program, const std::string& target,
                                        std::uint64_t attempt);
// Until the installer has ended, at most 20 minutes. One that does its work ends this service first, so whatever comes
// out here is a failure, which `tell` gets. The gate lets others in only once it has surely ended.
Task<> watch_installer(lifecycle::InstallationGate& gate, Installer installer, std::function<void(std::string)> tell);

}  // namespace qz::updates
