// The newest release that this PC has ever been offered is remembered: no server can lead it back to an older one, or
// put another file under the same version.
#pragma once
#include "updates/cluster.h"

namespace qz::updates {

// As latest_release, with such answers refused.
Task<Result<std::optional<proto::UpdateManifest>>> latest_update(const Origin& origin, const Cluster& cluster,
                                                                 std::uint8_t component);

}  // namespace qz::updates
