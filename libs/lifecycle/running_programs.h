// The product's programs that run from the install folder, whoever's they are.
#pragma once
#include <vector>

#include "platform/processes.h"

namespace qz::lifecycle {

struct RunningProgram {
    platform::Process process;
    std::uint32_t parent;
    std::string name;  // its file's
};
std::vector<RunningProgram> running_programs();  // without this very process

// Asks all of them to end, and kills those that haven't within `patience`.
Result<> end_programs(const std::vector<RunningProgram>& programs, Clock::duration patience);

// Blocks for up to 8 s.
Result<> close_installed_windows();

}  // namespace qz::lifecycle
