#include "proto/directory.h"

#include <gmock/gmock.h>

#include "support/hex.h"
#include "support/sign.h"

using namespace qz;
using namespace qz::proto;
using test::from_hex;

namespace {

const test::Signer server({7});

int refusal(const Bytes& packed, std::uint64_t now = 300) {
    const auto opened = open_directory(server.public_key(), packed, now);
    return opened ? 0 : opened.error().code;
}

// Issued at 1, valid until 300; one node n at h:443 with "x" and 5.
const Bytes body = from_hex("01 AC 02 01 01 6E 01 68 BB 03 01 78 05");

TEST(Directory, OpensWhatTheServerSigned) {
    const auto directory = open_directory(server.public_key(), server.pack(body), 300);
    ASSERT_TRUE(directory);
    ASSERT_EQ(directory->nodes.size(), 1u);
    const auto& node = directory->nodes[0];
    EXPECT_EQ(std::tuple(node.name, node.host, node.port, node.aux_text, node.aux_number),
              std::tuple("n", "h", 443, "x", 5));
}

TEST(Directory, RefusesEverythingElse) {
    EXPECT_EQ(refusal(server.pack(body), 301), bad_signature);
    EXPECT_EQ(refusal(server.pack(from_hex("01 AC 02 00"))), bad_signature);                              // no node
    EXPECT_EQ(refusal(server.pack(from_hex("01 AC 02 01 01 6E 01 68 80 80 04 01 78 05"))), undecodable);  // port 65536
    EXPECT_EQ(refusal(Bytes(65)), bad_signature);
    Bytes longer = server.pack(body);
    longer.push_back(0);
    EXPECT_EQ(refusal(longer), bad_signature);
    Bytes changed = server.pack(body);
    ++changed[3];
    EXPECT_EQ(refusal(changed), bad_signature);
    const test::Signer stranger({8});
    EXPECT_FALSE(open_directory(stranger.public_key(), server.pack(body), 300));
}

TEST(Directory, TheNearestNodeWins) {
    EXPECT_EQ(choose_lowest_ping({{"b", {}}, {"a", 30}, {"c", 30}, {"d", 31}, {"e", {}}}), "a");
    EXPECT_EQ(choose_lowest_ping({{"c", 31}, {"a", 30}}), "a");
    EXPECT_FALSE(choose_lowest_ping({{"a", {}}}));
}

}  // namespace
