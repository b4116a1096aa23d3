// Locks between processes. Each falls with the process that holds it, however that ends.
#pragma once
#include <string_view>

#include "base/clock.h"
#include "base/result.h"
#include "platform/files.h"

namespace qz::platform {

// Locks an open file or folder against everybody else who locks it, until `handle` is closed.
// Waits at most `limit`, then fails with `in_use`.
Result<> lock_open(int handle, Clock::duration limit = {});

// The same with a file that only this process's user can open, so that nobody else can hold it. It is created if need
// be, and stays.
Result<Handle> lock_private_file(const Path& file, Clock::duration limit = {});

// Takes a name that only one process of this user's session can have: a program that runs once takes its own.
// `already_there` while another one has it. Held until the handle goes.
Result<Handle> take_name(std::string_view name);

}  // namespace qz::platform
