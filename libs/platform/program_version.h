// Which version of this system a program file holds.
#pragma once
#include <optional>
#include <string>

#include "platform/places.h"

namespace qz::platform {

// Nothing when it can't be read, or is no program of this system.
std::optional<std::string> program_version(const Path& program);

// Answers "--version". Each of our programs asks this before all else: an installer finds out in this way whether it
// runs here at all.
bool tells_version(int count, char** words);

}  // namespace qz::platform
