// Files that stand for a name which one process holds.
#pragma once
#include <string>
#include <string_view>

#include "platform/files.h"

namespace qz::platform {

// Makes the file and locks it; `already_there` while another process has it. Its holder may remove it.
Result<Handle> lock_file(const Path& path);

std::string file_name_of(std::string_view name);

}  // namespace qz::platform
