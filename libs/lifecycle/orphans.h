// Registered services of this product whose program is gone: the installed files were deleted by other means than an
// uninstall, and nothing else will ever take these registrations away.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "base/result.h"
#include "platform/files.h"

namespace qz::lifecycle {

// Changes nothing. Fails unless every registration under our names is proven to be an orphan: a single one that isn't
// forbids the removal of all.
Result<std::vector<std::string>> find_orphans(const platform::Path& install_dir);

// Removes them and makes sure that no registration of ours is left. Blocks; one that has been started again stays.
Result<> remove_orphans(std::span<const std::string> names);

}  // namespace qz::lifecycle
