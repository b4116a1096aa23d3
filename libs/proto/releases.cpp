#include "proto/releases.h"

#include <sodium/crypto_sign.h>

#include <algorithm>

#include "base/version.h"
#include "proto/compact.h"
#include "proto/signed_body.h"

namespace qz::proto {
namespace {

constexpr std::uint64_t longest_life = 7 * 24 * 3600;
constexpr std::size_t most_nodes = 8;

Bytes labelled(std::string_view label, ByteView body) {
    Bytes message(label.begin(), label.end());
    append(message, body);
    return message;
}

char lower(char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; }

// Of letters, digits and "-".
bool is_word(std::string_view text, std::size_t longest) {
    return !text.empty() && text.size() <= longest && std::ranges::all_of(text, [](char c) {
        return (lower(c) >= 'a' && lower(c) <= 'z') || (c >= '0' && c <= '9') || c == '-';
    });
}

bool is_host(std::string_view host) {
    if (host.size() > 253) return false;
    for (std::size_t start = 0; start <= host.size();) {
        const auto part = host.substr(start, host.find('.', start) - start);
        if (!is_word(part, 63) || part.front() == '-' || part.back() == '-') return false;
        start += part.size() + 1;
    }
    return true;
}

bool is_node(const UpdateNode& node) {
    return is_word(node.name, 64) && is_host(node.host) && node.port != 0 && !node.certificate.empty() &&
           node.certificate.size() <= 4096;
}

bool same_place(const UpdateNode& left, const UpdateNode& right) {
    return left.port == right.port && std::ranges::equal(left.host, right.host, {}, lower, lower);
}

bool is_valid(const UpdateDirectory& directory) {
    const auto& nodes = directory.nodes;
    if (directory.issued_at >= directory.expires_at || directory.expires_at - directory.issued_at > longest_life)
        return false;
    if (nodes.empty() || nodes.size() > most_nodes || !std::ranges::all_of(nodes, is_node)) return false;
    for (auto node = nodes.begin(); node != nodes.end(); ++node)
        if (std::any_of(nodes.begin(), node,
                        [&](const auto& earlier) { return earlier.name == node->name || same_place(earlier, *node); }))
            return false;
    return true;
}

}  // namespace

Result<UpdateDirectory> open_update_directory(const PublicKey& key, ByteView packed) {
    if (packed.size() < SignedBody::frame || packed.size() > max_update_directory) return fail(frame_too_large);
    const auto parts = split_signed(packed);
    if (!parts) return fail(undecodable);
    // Refuses keys and signatures of which several would fit.
    const auto message = labelled(update_directory_label, parts->body);
    if (crypto_sign_verify_detached(parts->signature.data(), message.data(), message.size(), key.data()) != 0)
        return fail(bad_signature);
    auto directory = unpack<UpdateDirectory>(parts->body);
    if (!directory) return fail(undecodable);
    if (!is_valid(*directory)) return fail(bad_signature);
    return std::move(*directory);
}

Result<UpdateManifest> open_update_manifest(const PublicKey& key, ByteView packed) {
    const auto parts = split_signed(packed);
    if (!parts || !verify_signature(key, labelled(update_manifest_label, parts->body), parts->signature))
        return fail(bad_signature);
    auto manifest = unpack<UpdateManifest>(parts->body);
    if (!manifest || (manifest->component != 1 && manifest->component != 2) || !parse_version(manifest->version) ||
        manifest->size == 0 || manifest->size > max_release)
        return fail(undecodable);
    return std::move(*manifest);
}

}  // namespace qz::proto
