#include "video/live_encoder.h"

#include <gtest/gtest.h>

#include <random>

#include "pixels/avc444.h"
#include "support/picture.h"
#include "video/avc444_frame.h"
#include "video/live_decoder.h"
#include "video/output_budget.h"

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

class Encoding : public testing::Test {
protected:
    static constexpr Size size{320, 240};

    // The next picture, a frame later.
    std::optional<EncodedFrame> encode(bool force_key = false) {
        now += 33ms;
        return encoder.admitted_frame_into(picture, size, force_key, true, now, output).value();
    }
    void aim(std::uint32_t bitrate, std::uint32_t frame_ms = 33) {
        encoder.configure({.limits = Limits{.frame_ms = frame_ms, .width = 960, .height = 540, .bitrate = bitrate}});
    }

    LiveEncoder encoder;
    const Bytes picture = test_picture(size, {30, 40, 200});
    Instant now{1h};
    Bytes output;
};

TEST_F(Encoding, ChangesTheEncoderOnlyWhenTheRateAsksForIt) {
    struct Step {
        std::uint32_t bitrate;
        Backend backend;
        bool key;
    };
    for (const auto& [bitrate, backend, key] : {
             Step{3'000'000, Backend::software, true},
             Step{1'900'000, Backend::software, false},
             Step{6'100'000, Backend::software, false},
             Step{1'700'000, Backend::openh264, true},
             Step{2'400'000, Backend::openh264, false},
             Step{300'000, Backend::openh264, false},
             Step{2'500'000, Backend::software, true},
         }) {
        aim(bitrate);
        const auto frame = encode();
        ASSERT_TRUE(frame) << bitrate;
        EXPECT_EQ(encoder.backend(), backend) << bitrate;
        EXPECT_EQ(frame->key, key) << bitrate;
    }
    encoder.configure({.mode = 2});
    EXPECT_EQ(encoder.backend(), Backend::none);
    EXPECT_TRUE(encode()->key);
    EXPECT_EQ(encoder.backend(), Backend::software);
}

// On a narrow road a key frame takes as long as many other pictures.
TEST_F(Encoding, FollowsNewRatesWithoutAKeyFrame) {
    std::mt19937 random;
    Bytes noise(size.bgra_bytes(), 128);
    // What a second of a small film takes, in kB.
    const auto second = [&](std::uint32_t bitrate, std::uint32_t frame_ms) {
        aim(bitrate, frame_ms);
        std::size_t bytes = 0;
        for (const auto end = now + 1s; now < end; now += std::chrono::milliseconds(frame_ms)) {
            for (std::size_t i = 0; i < noise.size() / 4; ++i) noise[i] = std::uint8_t(random());
            const auto frame = encoder.admitted_frame_into(noise, size, false, true, now, output).value();
            EXPECT_FALSE(frame && frame->key) << bitrate;
            bytes += output.size();
        }
        return bytes / 1000;
    };
    aim(3'000'000);
    EXPECT_TRUE(encoder.admitted_frame_into(noise, size, true, true, now, output).value()->key);
    const auto before = second(3'000'000, 50), more = second(6'000'000, 33), less = second(2'000'000, 50);
    EXPECT_GT(more, before * 3 / 2);
    EXPECT_LT(less, before * 4 / 5);
}

TEST_F(Encoding, MakesKeyFramesWhenAskedAndAfterAWhile) {
    aim(1'000'000);
    EXPECT_TRUE(encoder.key_due());
    EXPECT_TRUE(encode()->key);
    EXPECT_FALSE(encode()->key);
    EXPECT_TRUE(encode(true)->key);
    now -= 10s;  // a capture clock that goes back
    EXPECT_FALSE(encode()->key);
    encoder.configure({});
    int plain = 0;
    while (!encoder.key_due()) {
        encode();
        ++plain;
    }
    EXPECT_EQ(plain, 149);
    EXPECT_TRUE(encode()->key);
}

TEST_F(Encoding, RefusesPicturesThatAreNotWhole) {
    const Bytes bgra(Size{320, 241}.bgra_bytes());
    const auto refusal = [&](Size claimed) {
        return encoder.admitted_frame_into(bgra, claimed, false, true, now, output).error().text;
    };
    for (const Size claimed : {Size{320, 241}, Size{320, 240}, Size{0, 0}, Size{4098, 100}})
        EXPECT_EQ(refusal(claimed), "размер кадра не чётный");
    aim(1'000'000);
    EXPECT_EQ(refusal({320, 240}), "неверный растр Auto");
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
        LiveDecoder main, auxiliary;
        Recycler buffers;
        SharedBytes shown;
        for (int frame = 1; frame <= 8; ++frame) {
            now += 33ms;
            const auto sent = encoder.admitted_frame_into(lines, size, frame == 1, true, now, output).value().value();
            const auto parts = frame_parts(output);
            EXPECT_EQ(parts.auxiliary.empty(), !full_chroma);
            const auto one = main.push_wanted(frame, size, sent.key, parts.main, {.nv12 = true}).value().value();
            if (!full_chroma) {
                shown = shared_bgra(*one.nv12, size, buffers);
                continue;
            }
            const auto two = auxiliary.push_wanted(frame, size, parts.auxiliary_key, parts.auxiliary, {.nv12 = true});
            auto composed = std::make_shared<Bytes>(size.bgra_bytes());
            EXPECT_TRUE(pixels::compose_avc444(*one.nv12, *two.value().value().nv12, size, *composed));
            shown = composed;
        }
        const auto* pixel = &(*shown)[(100 * size.width + 99) * 4];
        return std::abs(pixel[0] - line.b) + std::abs(pixel[1] - line.g) + std::abs(pixel[2] - line.r);
    };
    const int plain = off(false), full = off(true);
    EXPECT_LT(full * 3, plain);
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

using Verdict = OutputBudget::Verdict;

TEST(OutputBudget, LetsOutWhatTheRateEarns) {
    const Instant start{1h};
    OutputBudget budget(start, 2'000'000);
    const Size full{1920, 1080};
    EXPECT_EQ(budget.available(start, 2'000'000), 375'000u);
    EXPECT_EQ(budget.admit_unit(full, full, 300'000, true), Verdict::sent);
    EXPECT_EQ(budget.available(start + 1s, 2'000'000), 75'000u);
    EXPECT_EQ(budget.admit_picture(full, start + 1s, 2'000'000, 33ms), full);
    // 250,000 bytes a second: from 1.9 s on there is room for another like the last one.
    EXPECT_EQ(budget.available(start + 1900ms, 2'000'000), 300'000u);
    EXPECT_EQ(budget.admit_unit(full, full, 300'000, false), Verdict::sent);
    EXPECT_FALSE(budget.admit_picture(full, start + 1910ms, 2'000'000, 33ms));
    // The bucket holds 275,000. But since that picture, 1.1 s ago, no more may go out than that time earned and half a
    // second: 400,000 with the picture itself.
    EXPECT_EQ(budget.available(start + 3s, 2'000'000), 100'000u);
}

TEST(OutputBudget, ReducesThePictureAndTriesTheFullSizeAgain) {
    const Instant start{1h};
    const Size full{1920, 1080}, half{960, 540};
    OutputBudget budget(start, 2'000'000);
    EXPECT_EQ(budget.admit_unit(full, full, 500'000, true), Verdict::smaller);
    EXPECT_EQ(budget.raster(), half);
    EXPECT_EQ(budget.admit_unit(full, half, 8'000, true), Verdict::sent);
    EXPECT_TRUE(budget.holding());
    EXPECT_FALSE(budget.admit_picture(full, start + 199ms, 2'000'000, 33ms));
    EXPECT_EQ(budget.admit_picture(full, start + 200ms, 2'000'000, 33ms), half);
    EXPECT_EQ(budget.admit_picture(full, start + 9'999ms, 2'000'000, 33ms), half);
    EXPECT_EQ(budget.admit_picture(full, start + 10s, 2'000'000, 33ms), full);
    EXPECT_FALSE(budget.holding());
}

TEST(OutputBudget, WaitsForTheRoomThatWasMissing) {
    const Instant start{1h};
    const Size full{1920, 1080};
    OutputBudget budget(start, 2'000'000);
    EXPECT_EQ(budget.admit_unit(full, full, 200'000, true), Verdict::sent);
    EXPECT_EQ(budget.admit_unit(full, full, 200'000, false), Verdict::held);
    EXPECT_FALSE(budget.raster());
    EXPECT_FALSE(budget.admit_picture(full, start + 1090ms, 2'000'000, 33ms));
    EXPECT_EQ(budget.admit_picture(full, start + 1100ms, 2'000'000, 33ms), full);
}

TEST(OutputBudget, GivesUpBelowTheSmallestPicture) {
    OutputBudget budget(Instant{1h}, 200'000);
    Size size{1280, 720};
    while (budget.admit_unit({1280, 720}, size, 100'000, true) == Verdict::smaller) size = *budget.raster();
    EXPECT_EQ(size, (Size{320, 180}));
    EXPECT_EQ(budget.admit_unit({1280, 720}, size, 100'000, true), Verdict::hopeless);
}

TEST_F(Encoding, SendsASmallerPictureWhenTheFullOneCostsTooMuch) {
    aim(200'000);
    constexpr Size full{1920, 1080};
    std::mt19937 random;
    Bytes noise(full.bgra_bytes());
    for (auto& byte : noise) byte = std::uint8_t(random());
    const auto sent = encoder.admitted_frame_into(noise, full, false, true, now, output).value().value();
    EXPECT_TRUE(sent.key);
    EXPECT_LT(sent.size.width, full.width);
    EXPECT_EQ(encoder.largest_picture(), sent.size);
    EXPECT_EQ(encoder.pace(), 200ms);
    EXPECT_LE(output.size(), 37'500u);
}

// Every picture is new and full of detail: coarse ones come at once, in place of fine ones after a pause.
TEST_F(Encoding, GoesOnWhenTheScreenAsksForTooMuch) {
    aim(2'000'000);
    constexpr Size full{960, 540};
    std::mt19937 random;
    Bytes noise(full.bgra_bytes());
    auto last = now;
    std::size_t bytes = 0;
    for (int i = 0; i < 90; ++i) {
        for (auto& byte : noise) byte = std::uint8_t(random());
        now += 33ms;
        if (!encoder.admitted_frame_into(noise, full, false, true, now, output).value()) continue;
        EXPECT_LE(now - last, 1s);
        last = now;
        bytes += output.size();
    }
    EXPECT_LE(now - last, 1s);
    EXPECT_LE(bytes, 2'000'000u / 8 * 9 / 2);  // 3 s, and what it may send in advance
}

// A picture that comes too early, and is given again as unchanged when there is room.
TEST_F(Encoding, LosesNoChangeThatHadToWait) {
    aim(200'000);
    std::mt19937 random;
    Bytes noise(size.bgra_bytes());
    bool sent = true;
    while (sent) {
        for (auto& byte : noise) byte = std::uint8_t(random());
        now += 10ms;
        sent = encoder.admitted_frame_into(noise, size, false, true, now, output).value().has_value();
    }
    EXPECT_FALSE(encode());
    now += 5s;
    const auto later = encoder.admitted_frame_into(picture, size, true, false, now, output).value();
    ASSERT_TRUE(later);
    LiveDecoder decoder;
    const auto shown = decoder.push_wanted(1, size, true, output, {.bgra = true}).value();
    EXPECT_LE(distance(*shown->bgra, size, {30, 40, 200}), 40);
}

}  // namespace
}  // namespace qz::picture
