// Which version of this system a program file holds.
#pragma once
#include <optional>
#include <string>

#include "platform/places.h"

namespace qz::platform {

// Nothing when it can't be read, or is no program of this system.
std::optional<std::string> program_version(const Path& program);

}  // namespace qz::platform
