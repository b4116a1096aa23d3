// What the service wrote about each session, a file for each.
#pragma once
#include <string>
#include <vector>

#include "platform/files.h"

namespace qz::desktop {

struct Journal {
    std::string name;
    std::uint64_t size = 0;
    WallTime modified;
};

// The newest 200, the newest first. Fails with the text for the person.
Result<std::vector<Journal>> session_journals(const platform::Path& folder);

}  // namespace qz::desktop
