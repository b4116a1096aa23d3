// An installation that is under way: what it needs to go on, and to take everything back.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "platform/files.h"
#include "records/install_journal.h"
#include "records/relaunch_plan.h"

namespace qz::install {

// What the installer brings along.
struct CarriedProgram {
    std::string_view name;
    ByteView content;  // with the release key's signature at its end
};
struct Carried {
    std::vector<CarriedProgram> programs;  // in the order in which they are exchanged; the service comes last
    std::string_view icon;                 // SVG
};

// A program of the install folder. The new one waits beside it under a name of its own, as does a copy of the old one.
struct StagedProgram {
    std::string name, staged;
    std::optional<std::string> backup;  // nothing: there was no old one
};

struct Transaction {
    platform::Path install_dir, state_dir;
    platform::Handle install_folder;
    std::vector<StagedProgram> programs;  // as carried, and then the window
    records::InstallJournal journal;
    records::RelaunchPlan windows;
};

}  // namespace qz::install
