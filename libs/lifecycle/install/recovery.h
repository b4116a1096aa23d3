// An installer that was killed may leave a PC without its service, and people without their windows. This gives them
// back what ran last and closes the journal.
#pragma once
#include "lifecycle/install/services.h"
#include "lifecycle/install/transaction.h"
#include "platform/processes.h"

namespace qz::install {

// For whoever holds the install lock. `killed` has the journal of that installation. A new service that works stays,
// unless it is known to crash.
Result<> undo_killed(Services& pc, Transaction& killed, bool is_known_bad = false);
// What remains of the programs that it replaced. Nothing once they are back, or the new ones have proven themselves.
using Backups = std::vector<std::pair<std::string, std::string>>;  // programs, and what their copies are called
Backups unproven_backups(const Transaction& killed);
// With which the release of the last installation can still be taken back: their names.
std::vector<std::string> copies_on_trial(const platform::Path& install_dir,
                                         const std::optional<records::InstallJournal>& last);

// Of an installation that is over, as its journal says: what is no longer needed to take it back, above all the copy of
// this PC's key.
void clean_up(const Transaction& installation);

// What the last installation has left to do. Cheap.
enum class Unsettled {
    nothing,
    killed,    // it has neither ended, nor is anybody at work on it
    on_trial,  // it has ended, and the old programs are still there: a release may crash only when it works
};
Unsettled last_installation();

// Both give back what ran before, and block, for some seconds as a rule.
Result<> undo_killed_installation();
Result<> take_back_release();
// The release stays.
void end_trial();

// The service manager does that, save those of earlier versions. So a process of its own watches over each
// installation that stops a service: `installer` with this option beside "--install-service".
inline constexpr char watch_option[] = "--undo-when-killed";
Result<platform::Child> start_watching(Services& pc, const platform::Path& installer);
void watch_installation();  // to its end
// The same for take_back_release, which systemd calls when the manager itself crashes again.
inline constexpr char take_back_option[] = "--take-back-release";

// What is installed now.
records::InstallJournal::Facts installed_facts(const platform::Path& install_dir);

}  // namespace qz::install
