// The operating system's failures under the numbers that the rules of this system branch on.
#pragma once
#include <string>
#include <string_view>

#include "base/result.h"

namespace qz::platform {

enum Code : int {
    missing = 2,  // no such file, service, key or value
    denied = 5,
    no_memory = 8,
    in_use = 32,          // somebody holds the file
    exists = 80,          // a file of that name is there already
    gone = 87,            // the process has ended
    already_there = 183,  // a named object of that name is there already
    busy = 231,           // all instances of a pipe are taken
    service_runs = 1056,  // already
    service_missing = 1060,
    service_silent = 1061,
    service_not_running = 1062,
    service_doomed = 1072,  // marked for deletion
    service_exists = 1073,
    redirected = 10040,  // a link stands where none may
};

// The number for an errno value; values without one of ours become 10000 + errno.
int code_of(int errno_value);

// What people read of a failure. Rare ones stand in the system's own words.
std::string reason_of(int errno_value);

// "<what>: <reason>"; without `what` the reason alone.
std::unexpected<Error> os_failure(std::string_view what = {}, int errno_value = 0 /* 0: errno */);

}  // namespace qz::platform
