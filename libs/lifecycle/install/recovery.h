// The way back from an installation that failed or was killed, and from a release that keeps crashing: by the journal
// and the copies that lie on the disk.
#pragma once
#include "lifecycle/install/old_service.h"
#include "lifecycle/install/transaction.h"
#include "platform/processes.h"

namespace qz::install {

// Both are for whoever holds the install lock, and say in the journal how it ended.
//
// What ran before runs again: `old`, or nothing.
Result<> take_back(Services& pc, Transaction& last, const std::optional<OldService>& old);
// The same after an installer that was killed, unless the service works: that stays, also the new one.
Result<> undo_killed(Services& pc, Transaction& killed);

// The old programs that are still there, and what their copies are called; the service comes first.
using Backups = std::vector<std::pair<std::string, std::string>>;
Backups backups_of(const Transaction& installation);
// With which the release of the last installation can still be taken back: their names.
std::vector<std::string> copies_on_trial(const platform::Path& install_dir,
                                         const std::optional<records::InstallJournal>& last);

// Of an installation that is over, as its journal says: what is no longer needed to take it back, above all the copy of
// this PC's key.
void clean_up(const Transaction& installation);

// What the last installation has left to do. Cheap.
enum class Unsettled {
    nothing,
    at_work,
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
