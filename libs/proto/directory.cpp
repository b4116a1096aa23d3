#include "proto/directory.h"

#include "proto/compact.h"
#include "proto/signed_body.h"

namespace qz::proto {

Result<DirectoryBody> open_directory(const PublicKey& key, ByteView packed, std::uint64_t now) {
    const auto parts = split_signed(packed);
    if (!parts || !verify_signature(key, parts->body, parts->signature)) return fail(bad_signature);
    auto directory = unpack<DirectoryBody>(parts->body);
    if (!directory) return fail(undecodable);
    if (directory->expires_at < now || directory->nodes.empty()) return fail(bad_signature);
    return std::move(*directory);
}

std::optional<std::string> choose_lowest_ping(const std::vector<NodePing>& nodes) {
    const NodePing* best = nullptr;
    for (const auto& node : nodes)
        if (node.milliseconds && (!best || *node.milliseconds < *best->milliseconds)) best = &node;
    if (!best) return {};
    return best->name;
}

}  // namespace qz::proto
