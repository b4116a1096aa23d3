// The newest release that this PC has ever fetched and proven is remembered: no server can lead it back to an older
// one, or put another file under the same version. Those who only have the servers' key can't make it remember
// anything.
#pragma once
#include "updates/cluster.h"

namespace qz::updates {

// As latest_release, with such answers refused.
Task<Result<std::optional<SignedManifest>>> latest_update(const Origin& origin, const Cluster& cluster,
                                                          std::uint8_t component);
// Once the release key has proven it.
Task<Result<>> remember(const Origin& origin, SignedManifest release);

}  // namespace qz::updates
