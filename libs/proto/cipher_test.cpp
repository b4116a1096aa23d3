#include "proto/cipher.h"

#include <gmock/gmock.h>

#include "support/hex.h"

using namespace qz;
using namespace qz::proto;

namespace {

const Key32 key(test::array_from_hex("28bd82717053334acaad462151a6080a206674bd804adf9e5c0508abca410156"));
const auto hello = as_bytes("hello");

TEST(SessionCipher, SealsToTheKnownBytesAndOpensThem) {
    SessionCipher cipher(key, as_bytes("s1"));
    const auto expected =
        test::from_hex("717a2d736573732d31 06 01 0201000000000000 7e5aafa249 9a4f2489d986f179ef27608e57db21f9");
    Bytes out, plain;
    ASSERT_TRUE(cipher.seal_into({Channel::chat, 1, 0x102}, hello, out));
    EXPECT_EQ(out, expected);

    const auto header = cipher.open_into(out, plain);
    ASSERT_TRUE(header);
    EXPECT_EQ(header->channel, Channel::chat);
    EXPECT_EQ(header->direction, 1);
    EXPECT_EQ(header->counter, 0x102u);
    EXPECT_EQ(as_text(plain), "hello");
}

TEST(SessionCipher, RefusesWhatWasChangedCutOrMeantForAnotherSession) {
    SessionCipher cipher(key, as_bytes("s1")), other(key, as_bytes("s2"));
    Bytes sealed, plain;
    EXPECT_FALSE(cipher.seal_into({Channel::chat, 1, 0}, hello, sealed));
    ASSERT_TRUE(cipher.seal_into({Channel::chat, 1, 7}, hello, sealed));
    EXPECT_FALSE(other.open_into(sealed, plain));
    for (std::size_t i = 0; i < sealed.size(); ++i) {
        auto changed = sealed;
        changed[i] ^= 1;
        EXPECT_FALSE(cipher.open_into(changed, plain)) << i;
        EXPECT_TRUE(plain.empty());
        EXPECT_FALSE(cipher.open_into(ByteView(sealed).first(i), plain)) << i;
    }
    EXPECT_TRUE(cipher.open_into(sealed, plain)) << "a refused datagram spoils nothing";

    ASSERT_TRUE(cipher.seal_into({Channel::chat, 0, 8}, {}, sealed));
    EXPECT_EQ(sealed.size(), seal_overhead);
    EXPECT_TRUE(cipher.open_into(sealed, plain));
    EXPECT_TRUE(plain.empty());
}

TEST(ReplayWindow, TakesEachOfTheLast128Once) {
    ReplayWindow window;
    const std::pair<std::uint64_t, bool> steps[] = {
        {0, false},   {500, true},  {400, true},   {372, false},   {373, true},         {400, false},
        {500, false}, {1000, true}, {873, true},   {872, false},   {1001, true},        {1000, false},
        {873, false}, {874, true},  {~0ull, true}, {~0ull, false}, {~0ull - 127, true}, {~0ull - 128, false},
    };
    for (const auto& [counter, accepted] : steps) EXPECT_EQ(window.accept(counter), accepted) << counter;
}

}  // namespace
