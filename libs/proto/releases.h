// What update servers hand out, signed by the system's owner: the list of these servers, and the newest release of
// each program.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "proto/errors.h"
#include "proto/keys.h"

namespace qz::proto {

struct UpdateNode {
    std::string name;
    std::string host;
    std::uint16_t port;
    Bytes certificate;  // DER; the only one that it may show

    bool operator==(const UpdateNode&) const = default;
};
struct UpdateDirectory {
    std::uint64_t issued_at;   // seconds since 1970
    std::uint64_t expires_at;  // a week later at most
    std::vector<UpdateNode> nodes;

    bool operator==(const UpdateDirectory&) const = default;
};
struct UpdateManifest {
    std::uint8_t component;  // 1 the Client program, 2 the Admin program
    std::string version;
    std::uint64_t size;
    ByteArray<32> sha256;
    std::uint64_t issued_unix;  // seconds

    bool operator==(const UpdateManifest&) const = default;
};

inline constexpr std::size_t max_update_directory = 40'960;      // bytes, packed
inline constexpr std::uint64_t max_release = 256 * 1024 * 1024;  // bytes

// Whether the directory is in force at some time is the caller's to see.
Result<UpdateDirectory> open_update_directory(const PublicKey& key, ByteView packed);
Result<UpdateManifest> open_update_manifest(const PublicKey& key, ByteView packed);

// What their signatures cover: a label, then the body.
inline constexpr std::string_view update_directory_label = "qzandrel-update-directory-v1";
inline constexpr std::string_view update_manifest_label = "qzandrel-update-v1";

}  // namespace qz::proto
