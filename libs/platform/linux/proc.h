// What /proc tells of a process.
#pragma once
#include <sys/types.h>

#include <cstdint>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/places.h"

namespace qz::platform {

// The program file that an "exe" link of /proc names; one that an update replaced keeps its name.
Result<Path> image_at(const std::string& link);

struct ProcStat {
    pid_t id = 0, parent = 0;
    char state = 0;  // R, S, D, T, Z, ...
    std::string name;
    std::uint64_t started = 0, resident = 0;  // clock ticks after the start of the PC; pages
};
Result<ProcStat> proc_stat(pid_t id);
std::vector<ProcStat> all_proc_stats();

// Without what it shares with others, in pages.
std::uint64_t private_pages(pid_t id);

}  // namespace qz::platform
