// An installation that is under way: what it needs to go on, and to take everything back.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/secret.h"
#include "platform/files.h"
#include "records/install_journal.h"
#include "records/relaunch_plan.h"

namespace qz::install {

// A program that the installer brings along, with the release key's signature at its end.
struct CarriedProgram {
    std::string_view name;
    ByteView content;
};

struct Request {
    std::span<const CarriedProgram> carried;  // all but the window, which is the installer itself
    std::optional<records::WindowTarget> initiator;
    bool may_rotate_trust = false;
};

// A program of the install folder. The new one waits beside it under a name of its own, as does a copy of the old one.
struct StagedProgram {
    std::string name, staged;
    std::optional<std::string> backup;  // nothing: there was no old one
    bool in_place = false;
};

struct Transaction {
    platform::Path install_dir, state_dir;
    platform::Handle install_folder;
    std::vector<StagedProgram> service_programs;  // in the order in which they are exchanged; the service comes last
    StagedProgram window;
    records::InstallJournal journal;
    records::RelaunchPlan windows;
    std::vector<std::string> rotated_trust;  // copies of the trust files that were replaced
    SecretBytes device_key;                  // as it was; empty when there was none
};

}  // namespace qz::install
