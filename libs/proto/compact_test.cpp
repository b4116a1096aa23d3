#include "proto/compact.h"

#include <gmock/gmock.h>

#include "support/hex.h"

using namespace qz;
using namespace qz::proto;
using test::from_hex;

namespace {

struct Inner {
    std::uint32_t number;
    std::optional<std::uint32_t> maybe;
};
enum class Colour { red, green };
constexpr unsigned variant_count(Colour) { return 2; }
struct Empty {};
struct Nested;
using Message = std::variant<Empty, Inner, Reserved<2>, Nested>;
struct Nested {
    std::shared_ptr<const Message> inside;
};
struct All {
    bool flag;
    std::uint8_t byte;
    std::uint16_t small;
    std::int16_t minus;
    std::int32_t lowest;
    std::uint64_t largest;
    std::string text;
    SecretText secret;
    Bytes bytes;
    ByteArray<2> fixed;
    std::vector<Inner> list;
    Colour colour;
    Message message;
};

TEST(Compact, EveryKindOfFieldHasItsBytes) {
    All all{true,
            255,
            300,
            -1,
            std::numeric_limits<std::int32_t>::min(),
            ~0ull,
            "ab",
            SecretText("п"),
            {9},
            {7, 8},
            {{5, 5}, {128, {}}},
            Colour::green,
            Inner{1, {}}};
    const auto expected = from_hex(
        "01 FF AC 02 01 FF FF FF FF 0F FF FF FF FF FF FF FF FF FF 01 02 61 62 02 D0 BF 01 09 07 08 "
        "02 05 01 05 80 01 00 01 01 01 00");
    EXPECT_EQ(pack(all), expected);
    const auto back = unpack<All>(expected);
    ASSERT_TRUE(back);
    EXPECT_EQ(pack(*back), expected);
    for (std::size_t size = 0; size < expected.size(); ++size)
        EXPECT_FALSE(unpack<All>(ByteView(expected).first(size))) << size;
}

TEST(Compact, RefusesWhatNoWriterMakes) {
    EXPECT_FALSE(unpack<bool>(from_hex("02")));
    EXPECT_FALSE(unpack<std::optional<bool>>(from_hex("02 00")));
    EXPECT_FALSE(unpack<std::string>(from_hex("02 C3 28")));
    EXPECT_FALSE(unpack<std::string>(from_hex("03 ED A0 80")));  // half a surrogate pair
    EXPECT_FALSE(unpack<std::uint16_t>(from_hex("FF FF 04")));
    EXPECT_FALSE(unpack<std::uint32_t>(from_hex("FF FF FF FF 10")));
    EXPECT_FALSE(unpack<std::uint64_t>(from_hex("FF FF FF FF FF FF FF FF FF 02")));
    EXPECT_FALSE(unpack<std::uint16_t>(from_hex("80 80 80 00")));
    EXPECT_FALSE(unpack<Message>(from_hex("04")));
    EXPECT_FALSE(unpack<Message>(from_hex("02")));
    EXPECT_FALSE(unpack<Colour>(from_hex("02")));
    EXPECT_FALSE(unpack<std::vector<Inner>>(from_hex("FF FF FF FF FF FF FF FF FF 01 00")));
    EXPECT_EQ(unpack<std::uint32_t>(from_hex("80 00 55")), 0u);
}

TEST(Compact, NestingIsBounded) {
    Bytes deep(compact::max_depth, 3);
    deep.push_back(0);
    EXPECT_TRUE(unpack<Message>(deep));
    deep.insert(deep.begin(), 3);
    EXPECT_FALSE(unpack<Message>(deep));
}

}  // namespace
