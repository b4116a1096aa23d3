#include "proto/directory.h"

#include "proto/compact.h"

namespace qz::proto {

Result<DirectoryBody> open_directory(const PublicKey& key, ByteView packed, std::uint64_t now) {
    constexpr std::size_t head = 2, signature = 64;
    if (packed.size() < head + signature || packed.size() != head + load_le<std::uint16_t>(packed.data()) + signature)
        return fail(bad_signature);
    const auto body = packed.subspan(head, packed.size() - head - signature);
    if (!verify_signature(key, body, packed.last(signature))) return fail(bad_signature);
    auto directory = unpack<DirectoryBody>(body);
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
