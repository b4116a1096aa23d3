#include "channel/picture_ring.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>

#include "support/hex.h"
#include "support/scratch.h"

using namespace qz;

namespace {

event::Picture picture(std::size_t size, std::uint8_t value) {
    return {std::uint32_t(size), value, std::make_shared<const Bytes>(size, value)};
}

struct RingTest : testing::Test {
    test::ScratchDir folder;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", folder.path()};
    ring::Writer writer = ring::Writer::create(getuid()).value();
    Result<ring::Reader> open(std::uint32_t slots = 3, std::uint32_t size = ring::slot_size) {
        return ring::Reader::open(writer.name(), slots, size);
    }
};

TEST_F(RingTest, LiesInMemoryAsOtherProgramsReadIt) {
    const ring::Place first = writer.write({2, 1, std::make_shared<const Bytes>(Bytes{1, 2, 3, 4, 5, 6, 7, 8})}, true);
    EXPECT_EQ(first.slot, 0);
    EXPECT_EQ(first.sequence, 2);
    const auto memory = platform::SharedMemory::open(writer.name(), 106'168'480).value();
    auto at = [&](std::size_t offset, std::size_t size) { return to_hex(memory.bytes().subspan(offset, size)); };
    EXPECT_EQ(at(0, 16),
              "31454d4152465a51"
              "03000000"
              "00001c02");
    EXPECT_EQ(at(64, 40),
              "0200000000000000"
              "02000000"
              "01000000"
              "08000000"
              "01000000"
              "0000000000000000"
              "0102030405060708");
    EXPECT_EQ(at(64 + 32 + ring::slot_size, 8), "0000000000000000");
}

TEST_F(RingTest, HandsOnTheAnnouncedPictureOrANewerOne) {
    EXPECT_FALSE(open(4));
    EXPECT_FALSE(open(3, 1 << 20));
    auto reader = open().value();
    ring::Place places[4];
    for (std::uint8_t i = 0; i < 4; ++i) places[i] = writer.write(picture(i == 3 ? 8 << 20 : 100, i), false);
    EXPECT_EQ(places[2].slot, 2);
    EXPECT_EQ(places[3].slot, 0);
    EXPECT_EQ(places[3].sequence, 4);
    EXPECT_EQ(std::get<event::Frame>(reader.read(places[1]).value()).picture.height, 1);
    EXPECT_EQ(std::get<event::Frame>(reader.read(places[0]).value()).picture.pixels->size(), 8 << 20);
    EXPECT_FALSE(reader.read({3, 2}));
    EXPECT_FALSE(reader.read({0, 6}));
}

TEST_F(RingTest, WritesTheRowsThatChangedSinceEachSlotWasFilled) {
    auto reader = open().value();
    constexpr std::uint32_t width = 300, height = 40;
    Bytes pixels(width * height * 4);
    for (std::uint8_t i = 0; i < 12; ++i) {
        const std::uint32_t first = i * 7 % height, end = first + 1 + i % 3;
        std::fill(&pixels[first * width * 4], &pixels[std::min(end, height) * width * 4 - 1] + 1, std::uint8_t(i + 1));
        const auto place = writer.write({width, height, std::make_shared<const Bytes>(pixels)}, false, {first, end});
        const auto event = reader.read(place).value();
        EXPECT_TRUE(std::ranges::equal(*std::get<event::Frame>(event).picture.pixels, pixels)) << int(i);
    }
}

TEST_F(RingTest, NeverHandsOnAMixedPicture) {
    auto reader = open().value();
    std::jthread writing([&](std::stop_token stop) {
        for (std::uint8_t i = 0; !stop.stop_requested(); ++i) writer.write(picture(200'000 + i, i), false);
    });
    for (int i = 0; i < 300; ++i) {
        const auto event = reader.read({std::uint16_t(i % 3), 2});
        if (!event) continue;
        const auto& seen = std::get<event::Frame>(*event).picture;
        ASSERT_EQ(seen.width, 200'000 + seen.height);
        ASSERT_TRUE(std::ranges::equal(*seen.pixels, Bytes(seen.width, std::uint8_t(seen.height))));
    }
}

}  // namespace
