#include "proto/releases.h"

#include <gmock/gmock.h>

#include "proto/compact.h"
#include "support/hex.h"
#include "support/sign.h"

using namespace qz;
using namespace qz::proto;
using test::from_hex;

namespace {

const test::Signer owner({7}), stranger({8});

// Issued at 1, valid until 300; one node "n" at "h", port 443, with the certificate 0A 0B.
const Bytes directory = from_hex("01 AC 02 01 01 6E 01 68 BB 03 02 0A 0B");
// The Client program "0.72a24" of 300 bytes, whose digest is 32 times 11, issued at 5.
const Bytes manifest = from_hex(
    "01 07 30 2E 37 32 61 32 34 AC 02 "
    "11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 05");

Bytes signed_directory(const Bytes& body) { return owner.pack(body, "qzandrel-update-directory-v1"); }
Bytes signed_manifest(const Bytes& body) { return owner.pack(body, "qzandrel-update-v1"); }

int directory_refusal(const Bytes& packed) {
    const auto opened = open_update_directory(owner.public_key(), packed);
    return opened ? 0 : opened.error().code;
}
int directory_refusal(const UpdateDirectory& list) { return directory_refusal(signed_directory(pack(list))); }
int manifest_refusal(const Bytes& packed) {
    const auto opened = open_update_manifest(owner.public_key(), packed);
    return opened ? 0 : opened.error().code;
}

TEST(Releases, OpenWhatTheOwnerSigned) {
    EXPECT_EQ(open_update_directory(owner.public_key(), signed_directory(directory)),
              (UpdateDirectory{1, 300, {{"n", "h", 443, {10, 11}}}}));
    UpdateManifest expected{1, "0.72a24", 300, {}, 5};
    expected.sha256.fill(0x11);
    EXPECT_EQ(open_update_manifest(owner.public_key(), signed_manifest(manifest)), expected);
}

TEST(Releases, NobodyElseCanSign) {
    for (const auto* label : {"", "qzandrel-update-v1", "qzandrel-update-directory-v1"}) {
        EXPECT_EQ(directory_refusal(stranger.pack(directory, label)), bad_signature);
        EXPECT_EQ(manifest_refusal(stranger.pack(manifest, label)), bad_signature);
    }
    // One kind of list doesn't pass for the other, nor for a list without a label.
    EXPECT_EQ(directory_refusal(signed_manifest(directory)), bad_signature);
    EXPECT_EQ(directory_refusal(owner.pack(directory)), bad_signature);
    EXPECT_EQ(manifest_refusal(signed_directory(manifest)), bad_signature);

    auto changed = signed_manifest(manifest);
    for (std::size_t i = 0; i < changed.size(); ++i) {
        changed[i] ^= 1;
        EXPECT_EQ(manifest_refusal(changed), bad_signature) << i;
        changed[i] ^= 1;
    }
}

// With the neutral element as key and R, and S = 0, one signature fits every message.
TEST(Releases, AKeyThatFitsEverythingSignsNoDirectory) {
    PublicKey neutral{1};
    Bytes packed;
    append_le(packed, std::uint16_t(directory.size()));
    append(packed, directory);
    append(packed, neutral);
    append(packed, ByteArray<32>{});
    const auto opened = open_update_directory(neutral, packed);
    ASSERT_FALSE(opened);
    EXPECT_EQ(opened.error().code, bad_signature);
}

TEST(Releases, DamagedListsAreTold) {
    EXPECT_EQ(directory_refusal(Bytes(65)), frame_too_large);
    EXPECT_EQ(directory_refusal(Bytes(40'961)), frame_too_large);
    auto longer = signed_directory(directory);
    longer.push_back(0);
    EXPECT_EQ(directory_refusal(longer), undecodable);
    EXPECT_EQ(directory_refusal(signed_directory({1})), undecodable);
    Bytes more = directory;  // from a newer version
    more.push_back(9);
    EXPECT_EQ(directory_refusal(signed_directory(more)), 0);
    EXPECT_EQ(manifest_refusal(Bytes(65)), bad_signature);
    EXPECT_EQ(manifest_refusal(signed_manifest({})), undecodable);
}

TEST(Releases, ADirectoryKeepsItsRules) {
    const UpdateDirectory good{1000, 1000 + 604'800, {{"update-1", "a.example", 443, {1}}}};
    const auto refusal_with = [&](auto change) {
        auto list = good;
        change(list, list.nodes[0]);
        return directory_refusal(list);
    };
    const auto hosts = [&](std::initializer_list<std::string> names, int expected) {
        for (const auto& name : names)
            EXPECT_EQ(refusal_with([&](auto&, auto& node) { node.host = name; }), expected) << name;
    };
    EXPECT_EQ(directory_refusal(good), 0);
    EXPECT_EQ(refusal_with([](auto& list, auto&) { ++list.expires_at; }), bad_signature);
    EXPECT_EQ(refusal_with([](auto& list, auto&) { list.expires_at = list.issued_at; }), bad_signature);
    hosts({"a", "A-1.b", std::string(63, 'a')}, 0);
    hosts({"", "-a.example", "a-.example", "a..b", "a.b.", ".a", "a_b", std::string(64, 'a')}, bad_signature);
    for (const auto& name : {std::string(), std::string("update_1"), std::string(65, 'a')})
        EXPECT_EQ(refusal_with([&](auto&, auto& node) { node.name = name; }), bad_signature) << name;
    EXPECT_EQ(refusal_with([](auto&, auto& node) { node.port = 0; }), bad_signature);
    EXPECT_EQ(refusal_with([](auto&, auto& node) { node.certificate = {}; }), bad_signature);
    EXPECT_EQ(refusal_with([](auto&, auto& node) { node.certificate = Bytes(4097); }), bad_signature);

    const auto refusal_beside = [&](UpdateNode other) {
        return refusal_with([&](auto& list, auto&) { list.nodes.push_back(other); });
    };
    EXPECT_EQ(refusal_beside({"x", "a.example", 444, {1}}), 0);
    EXPECT_EQ(refusal_beside({"x", "A.Example", 443, {1}}), bad_signature);
    EXPECT_EQ(refusal_beside({"update-1", "b.example", 443, {1}}), bad_signature);

    UpdateDirectory many{1, 2, {}};
    EXPECT_EQ(directory_refusal(many), bad_signature);
    while (many.nodes.size() < 8) many.nodes.push_back({std::string(many.nodes.size() + 1, 'n'), "h", 1, {1}});
    for (auto& node : many.nodes) node.port = std::uint16_t(node.name.size());
    EXPECT_EQ(directory_refusal(many), 0);
    many.nodes.push_back({"x", "x", 1, {1}});
    EXPECT_EQ(directory_refusal(many), bad_signature);
}

TEST(Releases, AManifestKeepsItsRules) {
    const auto refusal_of = [](const UpdateManifest& manifest) {
        return manifest_refusal(signed_manifest(pack(manifest)));
    };
    EXPECT_EQ(refusal_of({2, "1.0", 268'435'456, {}, 0}), 0);
    EXPECT_EQ(refusal_of({0, "1.0", 1, {}, 0}), undecodable);
    EXPECT_EQ(refusal_of({3, "1.0", 1, {}, 0}), undecodable);
    EXPECT_EQ(refusal_of({1, "1.0", 0, {}, 0}), undecodable);
    EXPECT_EQ(refusal_of({1, "1.0", 268'435'457, {}, 0}), undecodable);
    EXPECT_EQ(refusal_of({1, "../1.0", 1, {}, 0}), undecodable);
}

}  // namespace
