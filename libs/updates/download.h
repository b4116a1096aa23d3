// Getting a release onto this PC: from the first of the update servers that answers, piece by piece, proven.
#pragma once
#include "updates/cluster.h"
#include "updates/installed.h"
#include "updates/ready_update.h"

namespace qz::updates {

struct Failure {
    std::string text;
    std::optional<proto::UpdateManifest> release{};  // nothing when none was reached
    // When it may be tried again by itself. `never`: the release is to blame.
    enum { soon, another_night, never } again = soon;
};

// Fetches the newest release of a program if it is newer than what is installed; nothing when there is none. `tell`
// hears how far it is.
Task<std::expected<std::optional<ReadyUpdate>, Failure>> fetch_update(
    const Origin& origin, const Cluster& cluster, std::uint8_t component, const Installed& installed,
    const std::function<void(const event::UpdateNotice&)>& tell);

}  // namespace qz::updates
