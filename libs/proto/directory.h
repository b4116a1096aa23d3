// The control nodes of the system: a list signed by the control server, and the choice of the nearest one.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "proto/errors.h"
#include "proto/keys.h"

namespace qz::proto {

struct DirectoryNode {
    std::string name;
    std::string host;
    std::uint16_t port;
    std::string aux_text;  // kept, not read
    std::uint16_t aux_number;
};
struct DirectoryBody {
    std::uint64_t issued_at;  // seconds since 1970
    std::uint64_t expires_at;
    std::vector<DirectoryNode> nodes;  // at least one
};

// `bad_signature` also for a list that has expired by `now`; `undecodable` for a signed one that makes no sense.
Result<DirectoryBody> open_directory(const PublicKey& key, ByteView packed, std::uint64_t now);

struct NodePing {
    std::string name;
    std::optional<std::uint32_t> milliseconds;  // nothing: out of reach
};
std::optional<std::string> choose_lowest_ping(const std::vector<NodePing>& nodes);

}  // namespace qz::proto
