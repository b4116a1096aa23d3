#include "proto/keys.h"

#include <gmock/gmock.h>

#include "support/hex.h"

using namespace qz;
using namespace qz::proto;
using test::array_from_hex;
using test::from_hex;

namespace {

PublicKey filled(std::uint8_t byte) {
    PublicKey key;
    key.fill(byte);
    return key;
}

// Two ends with the secrets 41 41.. and 42 42.. (32 bytes each). The expected bytes were worked out with `openssl`,
// where ID stands for 02 00 00 00 "s1":
//   secret      pkeyutl -derive. It takes keys as DER: 302e020100300506032b656e04220420 and a secret,
//               302a300506032b656e032100 and a share
//   key         kdf -keylen 32 -kdfopt digest:SHA256 -kdfopt hexkey:SECRET -kdfopt hexinfo:INFO HKDF
//               INFO: "qzandrel-session-v1", ID, both identities, both shares
//   code        the same with -keylen 8, hexsalt "qzandrel-verify-code-v1", INFO "code", and for SECRET: ID, identity
//               and share of the first, then of the second; lowest byte first, its last six digits
//   commitment  dgst -sha256 of "qzandrel-share-commit-v1", ID, share
//               and, for the local network, of "qzandrel-lan-commit-v2", ID, identity, share
//   signature   pkeyutl -sign -rawin of "qzandrel-key-v1", ID, share, with the secret 03 03.. (DER: 70 for 6e)
const auto context = as_bytes("s1");
const EndKeys first{filled(1), array_from_hex("7a1a4e709bf085ac494aba0469b9b1eda0ab1f78b16aabb79ffeda90623e8522")};
const EndKeys second{filled(2), array_from_hex("132c442be010fbd57e72603328aa76e71fccc1503aae219327d14d9c9993f472")};

TEST(Keys, BothEndsDeriveTheKnownKeyAndCode) {
    const auto expected = array_from_hex("28bd82717053334acaad462151a6080a206674bd804adf9e5c0508abca410156");
    Key32 at_first, at_second;
    ASSERT_TRUE(shared_secret(Key32(filled(0x41)), second.share, at_first));
    ASSERT_TRUE(shared_secret(Key32(filled(0x42)), first.share, at_second));
    EXPECT_EQ(session_key(at_first, context, first, second).reveal(), expected);
    EXPECT_EQ(session_key(at_second, context, first, second).reveal(), expected);
    EXPECT_NE(session_key(at_second, context, second, first).reveal(), expected);

    EXPECT_EQ(derive_check_code(context, first, second), "867811");
    EXPECT_EQ(derive_check_code(context, second, first), "867811");
    EXPECT_EQ(derive_check_code(as_bytes("4"), first, second), "002257");
}

TEST(Keys, FreshKeysAgreeAndShareOfSmallOrderIsRefused) {
    const auto one = make_ephemeral_key(), other = make_ephemeral_key();
    ASSERT_TRUE(one && other);
    EXPECT_NE(one->share, other->share);
    Key32 here, there;
    ASSERT_TRUE(shared_secret(one->secret, other->share, here));
    ASSERT_TRUE(shared_secret(other->secret, one->share, there));
    EXPECT_EQ(here.reveal(), there.reveal());
    EXPECT_FALSE(shared_secret(one->secret, PublicKey{}, here));
}

TEST(Keys, CommitmentsHaveTheirBytes) {
    EXPECT_EQ(share_commitment(context, first.share),
              array_from_hex("dfa1f7fb988d51c5c6e8220cc6d0010067aee7886ec6326b5647c3f9e231c303"));
    const auto lan = array_from_hex("c148b019445dbded4cb995d231c37d1838958a8376977564e8fe80cb3f8ad456");
    EXPECT_TRUE(lan_commitment_matches(context, first.identity, first.share, lan));
    EXPECT_FALSE(lan_commitment_matches(context, first.share, first.identity, lan));
}

TEST(Keys, SignatureOfAShareIsChecked) {
    const auto identity = array_from_hex("ed4928c628d1c2c6eae90338905995612959273a5c63f93636c14614ac8737d1");
    const auto signature = from_hex(
        "d8fe5c826728f9aac515d9ba4b795fe6f7dbeb0a4332a568dd4b67de3d658fe5"
        "43bf52ad8294b2fb8ca8ea2bb3994d4bf884c16556dddb921e55690d3c44fb06");
    EXPECT_TRUE(verify_key_share(identity, context, first.share, signature));
    EXPECT_FALSE(verify_key_share(identity, as_bytes("s2"), first.share, signature));
    EXPECT_FALSE(verify_key_share(identity, context, second.share, signature));
    EXPECT_FALSE(verify_key_share(second.identity, context, first.share, signature));

    auto changed = signature;
    changed.pop_back();
    EXPECT_FALSE(verify_key_share(identity, context, first.share, changed));
    // The same signature with the group's order added to its second half would verify if that were not refused.
    const auto order = from_hex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010");
    changed = signature;
    for (int i = 0, carry = 0; i < 32; ++i) {
        carry += changed[32 + i] + order[i];
        changed[32 + i] = std::uint8_t(carry);
        carry >>= 8;
    }
    EXPECT_FALSE(verify_key_share(identity, context, first.share, changed));
}

}  // namespace
