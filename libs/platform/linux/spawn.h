// How a process is started: everything that needs memory is prepared before, and the new process only makes calls.
#pragma once
#include <sys/types.h>

#include <expected>
#include <vector>

#include "platform/processes.h"

namespace qz::platform {

// What the new process needs. Refers to the Launch.
struct Spawn {
    explicit Spawn(const Launch& launch);
    Spawn(const Spawn&) = delete;

    const Launch& launch;
    std::vector<char*> arguments, environment;  // end with a null
};

struct Spawned {
    pid_t id = 0;
    Handle gate;
};

// The new process waits at its gate until it is released, and ends when the gate closes.
Result<Spawned> spawn(const Spawn& plan);
// Returns once its program runs, or with the errno that stopped it.
std::expected<void, int> release_spawned(const Handle& gate);

Result<Handle> hold_process(pid_t id);
// Nothing while it runs; afterwards only the first call gets it.
std::optional<int> exit_code_of(const Handle& process);
// For a process that we started and don't ask about any more: the system keeps it until we have looked at its end.
void let_go(Handle process);

}  // namespace qz::platform
