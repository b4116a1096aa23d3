// Getting a release onto this PC: from the first of the update servers that answers, piece by piece, proven.
#pragma once
#include "updates/cluster.h"
#include "updates/installed.h"
#include "updates/work.h"

namespace qz::updates {

// Fetches the newest release of a program if it is newer than what is installed; nothing when there is none.
Task<std::expected<std::optional<ReadyUpdate>, Failure>> fetch_update(const Origin& origin, const Cluster& cluster,
                                                                      std::uint8_t component,
                                                                      const Installed& installed, const Tell& tell);

}  // namespace qz::updates
