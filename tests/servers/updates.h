// What update servers hand out: their own list, and the releases that lie in a folder. scripts/sign-release.sh puts
// them there, also while the servers run.
#pragma once
#include <filesystem>
#include <optional>

#include "proto/releases.h"
#include "proto/wire.h"

namespace qz::servers {

class Updates {
public:
    std::filesystem::path folder;          // "client.manifest" and "client.release", the same for "admin"
    std::vector<proto::UpdateNode> nodes;  // each new server adds itself

    // Nothing for what is no request of an update. Nobody has to sign in for one.
    std::optional<proto::Wire> answer(const proto::Wire& request) const;
};

}  // namespace qz::servers
