#include "lan/messages.h"

#include <gmock/gmock.h>

#include "support/hex.h"

using namespace qz;
using namespace qz::lan;
using test::from_hex;

namespace {

constexpr std::string_view prefix = "717A2D6C616E2D31";  // qz-lan-1

TEST(LanMessages, HaveTheirBytes) {
    const std::string key(64, '0'), signature(128, '1');
    const std::pair<LanMsg, std::string> messages[] = {
        {Discover{}, "04"},
        {Refuse{"lan-1", "no"}, "03 05 6C616E2D31 02 6E6F"},
        {CheckCode{"s", 999'999}, "06 01 73 BF843D"},
        {DiscoverReplyV2{"a", {1, 2, 3, 4, 5, 6}, {}}, "0B 01 61 010203040506 00"},
        {DiscoverReplyV2{"a", {}, "12"}, "0B 01 61 000000000000 01 02 3132"},
        {CommitRequest{"s", {}, {}, "pc"}, "0D 01 73" + key + key + "02 7063"},
        {RevealAnswer{"s", {{}, Bytes(64, 0x11)}, 300, true}, "10 01 73" + key + "40" + signature + "AC02 01"},
    };
    for (const auto& [message, bytes] : messages) {
        const auto datagram = from_hex(std::string(prefix) + bytes);
        EXPECT_EQ(encode(message), datagram) << message.index();
        const auto back = decode(datagram);
        ASSERT_TRUE(back) << message.index();
        EXPECT_EQ(back->index(), message.index());
        EXPECT_EQ(encode(*back), datagram);
    }
    EXPECT_TRUE(decode(from_hex(std::string(prefix) + "04 FF")));
    for (const auto bad : {"", "11", "0A 05"}) {
        auto datagram = from_hex(std::string(prefix) + bad);
        if (datagram.size() > 9) datagram[0] ^= 1;
        EXPECT_FALSE(decode(datagram)) << bad;
    }
}

TEST(LanMessages, KnowSessionIds) {
    const auto id = new_session_id();
    ASSERT_TRUE(id);
    EXPECT_EQ(id->size(), 20u);
    EXPECT_TRUE(valid_session_id(*id));
    EXPECT_TRUE(valid_session_id("lan-aB-9"));
    for (const std::string bad : {"lan-", "lan-a_9x", "LAN-abcd", "lan- abcd"})
        EXPECT_FALSE(valid_session_id(bad)) << bad;
    EXPECT_FALSE(valid_session_id("lan-" + std::string(37, 'a')));
}

}  // namespace
