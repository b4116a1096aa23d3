// The files that make up this installation, as they are now: another answer later means that something was replaced.
#pragma once
#include <optional>
#include <vector>

#include "platform/files.h"

namespace qz::desktop {

struct InstalledFile {
    platform::Path path;
    bool found = false;
    std::uint64_t size = 0;
    WallTime modified;
    platform::FileIdentity identity;
    bool operator==(const InstalledFile&) const = default;
};

// Nothing when it can't be told for certain.
std::optional<std::vector<InstalledFile>> installed_files();

}  // namespace qz::desktop
