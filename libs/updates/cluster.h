// The update servers that this PC may ask, and what they offer.
#pragma once
#include <optional>
#include <string>

#include "link/control_link.h"
#include "platform/places.h"
#include "proto/releases.h"
#include "state/device_key.h"

namespace qz::updates {

// Where all update work of this PC starts from.
struct Origin {
    Pool& pool;
    platform::Path state_dir;
    std::string control, server_name;  // the control server: its address, and the name that its certificate carries
    Result<ServerMaterial> trust;
};

struct Cluster {
    proto::UpdateDirectory list;
    proto::PublicKey key;  // what its servers hand out is signed with it
};

// The newest list that the control server, the update servers or this PC itself know. It is kept for next time.
Task<Result<Cluster>> open_cluster(const Origin& origin);

// Fails also once the list has expired.
Task<Result<link::ControlLink>> connect(const Cluster& cluster, proto::UpdateNode node);

struct SignedManifest {
    proto::UpdateManifest manifest;
    Bytes packed;
};
// The newest release of a program; nothing when there is none.
Task<Result<std::optional<SignedManifest>>> release_at(const link::ControlLink& node, proto::PublicKey key,
                                                       std::uint8_t component);
Task<Result<std::optional<SignedManifest>>> latest_release(const Cluster& cluster, std::uint8_t component);

}  // namespace qz::updates
