#include "video/live_encoder.h"

#include <gtest/gtest.h>

#include <random>

#include "pixels/downscale.h"
#include "support/decoder.h"
#include "support/picture.h"
#include "video/avc444_frame.h"
#include "video/quantiser.h"

namespace qz::picture {
using test::Bgr, test::distance, test::test_picture;
namespace {

TEST(Settings, GiveTheRateForEachMode) {
    constexpr Size full{1920, 1080};
    EXPECT_EQ(bit_rate({.mode = 1}, full), 9'425'454u);
    EXPECT_EQ(bit_rate({.mode = 1, .rich_picture = true}, full), 12'567'272u);
    EXPECT_EQ(bit_rate({.mode = 2}, full), 4'084'363u);
    EXPECT_EQ(bit_rate({.mode = 3}, full), 6'759'936u);
    EXPECT_EQ(bit_rate({}, full), 5'026'909u);
    EXPECT_EQ(bit_rate({.mode = 1, .bitrate_cap = 2'000'000}, full), 2'000'000u);
    EXPECT_EQ(bit_rate({.mode = 1, .bitrate_cap = 100'000}, full), 400'000u);
    EXPECT_EQ(bit_rate({.limits = Limits{.bitrate = 250'000}, .bitrate_cap = 1}, full), 250'000u);
}

// A page of about 200 kB on a road of 3 Mbit/s.
TEST(Quantiser, ShowsSomethingSoonAfterALoss) {
    const auto later = [](bool missed) {
        Quantiser quantiser;
        Quantiser::Picture page{.time = 0,
                                .bitrate = 3'000'000,
                                .frame_ms = 33,
                                .detail = 42e6,
                                .fresh = 42e6,
                                .again = false,
                                .key = true};
        EXPECT_LE(quantiser.plan(page).quantiser, 37) << "can't be read";
        quantiser.coded(200'000, true, true);
        page.time = 2000;
        page.missed = missed;
        return quantiser.plan(page).quantiser;
    };
    EXPECT_LE(later(false), 37);
    EXPECT_GE(later(true), 45);
    EXPECT_LT(later(true), coarsest_quantiser);
}

class Encoding : public testing::Test {
protected:
    static constexpr Size size{320, 240};

    // The next picture, a frame later.
    EncodedFrame encode(bool force_key = false) {
        now += 33ms;
        return encoder.encode_into(picture, size, force_key, all_rows, now, output).value();
    }
    void aim(std::uint32_t bitrate, std::uint32_t frame_ms = 33) {
        encoder.configure({.limits = Limits{.frame_ms = frame_ms, .width = 960, .height = 540, .bitrate = bitrate}});
    }

    LiveEncoder encoder;
    const Bytes picture = test_picture(size, {30, 40, 200});
    Instant now{1h};
    Bytes output;
};

// On a narrow road a key frame takes as long as many other pictures.
TEST(Settings, GiveScreensOfAnyShapeAsManyPixels) {
    const Settings usual, tall{.tall = true}, least{.mode = Settings::least_data};
    for (const auto& [settings, screen, picture] : {
             std::tuple<Settings, Size, Size>{usual, {1920, 1080}, {1920, 1080}},
             {usual, {1920, 1200}, {1920, 1200}},  // nearly as many
             {usual, {1080, 1920}, {1080, 1920}},
             {usual, {3840, 2160}, {3840, 2160}},
             {usual, {2160, 3840}, {1214, 2160}},  // an older viewer takes no higher one
             {tall, {2160, 3840}, {2160, 3840}},
             {tall, {2400, 4096}, {2276, 3886}},
             {least, {3840, 2160}, {1920, 1080}},
             {least, {3440, 1440}, {2226, 930}},
         })
        EXPECT_EQ(pixels::fitted(screen, largest_picture(settings, screen)), picture)
            << screen.width << "x" << screen.height;
}

TEST_F(Encoding, FollowsNewRatesWithoutAKeyFrame) {
    std::mt19937 random;
    Bytes noise(size.bgra_bytes(), 128);
    // What a second of a small film takes, in kB.
    const auto second = [&](std::uint32_t bitrate, std::uint32_t frame_ms) {
        aim(bitrate, frame_ms);
        std::size_t bytes = 0;
        for (const auto end = now + 1s; now < end; now += std::chrono::milliseconds(frame_ms)) {
            for (std::size_t i = 0; i < noise.size() / 4; ++i) noise[i] = std::uint8_t(random());
            const auto frame = encoder.encode_into(noise, size, false, all_rows, now, output).value();
            EXPECT_FALSE(frame.key) << bitrate;
            bytes += output.size();
        }
        return bytes / 1000;
    };
    aim(1'000'000);
    EXPECT_TRUE(encoder.encode_into(noise, size, true, all_rows, now, output).value().key);
    const auto before = second(1'000'000, 50), more = second(2'000'000, 33), less = second(600'000, 50);
    EXPECT_GT(more, before * 3 / 2);
    EXPECT_LT(less, before * 4 / 5);
}

TEST_F(Encoding, MakesKeyFramesWhenAskedAndWhenTheyCostNothing) {
    aim(1'000'000);
    EXPECT_TRUE(encode().key);
    EXPECT_FALSE(encode().key);
    EXPECT_TRUE(encode(true).key);
    now -= 10s;  // a capture clock that goes back
    EXPECT_FALSE(encode().key);
    encoder.configure({.mode = 1});
    EXPECT_TRUE(encode().key);
    for (int plain = 0; plain < 200; ++plain) EXPECT_FALSE(encode().key) << "of a still screen";
    const auto other = test::text_page(size, 1);
    now += 1s;
    EXPECT_TRUE(encoder.encode_into(other, size, false, all_rows, now, output).value().key);
}

TEST_F(Encoding, RefusesPicturesThatAreNotWhole) {
    const Bytes bgra(Size{320, 241}.bgra_bytes());
    const auto refusal = [&](Size claimed) {
        return encoder.encode_into(bgra, claimed, false, all_rows, now, output).error().text;
    };
    for (const Size claimed : {Size{320, 241}, Size{320, 240}, Size{0, 0}, Size{4098, 100}})
        EXPECT_EQ(refusal(claimed), "размер кадра не чётный");
}

// Lines one pixel wide on another colour, the case that 4:2:0 can't show.
TEST_F(Encoding, ShowsThinColouredLinesWithFullChroma) {
    constexpr Bgr line{20, 20, 230}, ground{230, 230, 230};
    Bytes lines;
    for (std::uint32_t i = 0; i < size.area(); ++i) {
        const auto [b, g, r] = i % size.width % 8 == 3 ? line : ground;
        lines.insert(lines.end(), {b, g, r, 255});
    }
    const auto off = [&](bool full_chroma) {
        encoder.configure({.mode = 1, .chroma444 = full_chroma});
        test::Decoder decoder;
        SharedBytes shown;
        for (int frame = 1; frame <= 8; ++frame) {
            now += 33ms;
            const auto sent = encoder.encode_into(lines, size, frame == 1, all_rows, now, output).value();
            EXPECT_EQ(frame_parts(output).auxiliary.empty(), !full_chroma);
            shown = decoder.decode(frame, size, sent.key, output, {.bgra = true}).value().value().bgra;
        }
        const auto* pixel = &(*shown)[(100 * size.width + 99) * 4];
        return std::abs(pixel[0] - line.b) + std::abs(pixel[1] - line.g) + std::abs(pixel[2] - line.r);
    };
    const int plain = off(false), full = off(true);
    EXPECT_LT(full * 3, plain);
}

// Or who joins later, or lost a frame, would never see full chroma again.
TEST_F(Encoding, StartsBothStreamsAnewForAKeyFrame) {
    encoder.configure({.mode = 1, .chroma444 = true});
    for (const bool key : {true, false, true}) {
        encode(key);
        EXPECT_EQ(frame_parts(output).auxiliary_key, key);
    }
}

TEST(Avc444Frame, TellsItsPartsApart) {
    Bytes frame{1, 2, 3};
    append_auxiliary(frame, Bytes{9, 8}, true);
    EXPECT_EQ(frame, (Bytes{1, 2, 3, 9, 8, 1, 2, 0, 0, 0, 'A', 'X', '4', '4'}));
    const auto parts = frame_parts(frame);
    EXPECT_EQ(to_hex(parts.main), "010203");
    EXPECT_EQ(to_hex(parts.auxiliary), "0908");
    EXPECT_TRUE(parts.auxiliary_key);
    // A trailer that claims the whole frame, or none of it, is no trailer.
    for (const auto& plain :
         {Bytes{7, 0, 1, 0, 0, 0, 'A', 'X', '4', '4'}, Bytes{7, 7, 0, 0, 0, 0, 0, 'A', 'X', '4', '4'},
          Bytes{7, 7, 0, 255, 255, 255, 255, 'A', 'X', '4', '4'}, Bytes{'A', 'X', '4', '4'}})
        EXPECT_EQ(frame_parts(plain).main.size(), plain.size());
}

// What moves too much gets smaller, and whole again as soon as it stands still.
TEST_F(Encoding, SendsASmallerPictureWhileTheRoadIsTooNarrow) {
    constexpr Size full{1920, 1080}, small{960, 540};
    aim(300'000);
    std::mt19937 random;
    Bytes noise(full.bgra_bytes());
    const auto show = [&](bool changed) {
        now += 33ms;
        return encoder.encode_into(noise, full, false, changed ? all_rows : Rows(), now, output).value().size;
    };
    EXPECT_EQ(show(true), full);
    for (int i = 0; i < 40; ++i) {
        for (auto& byte : noise) byte = std::uint8_t(random());
        show(true);
    }
    EXPECT_EQ(show(true), small);
    EXPECT_TRUE(encoder.refine_at());
    EXPECT_EQ(show(false), full);
}

}  // namespace
}  // namespace qz::picture
