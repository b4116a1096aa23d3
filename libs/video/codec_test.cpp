#include <gmock/gmock.h>

#include <random>

#include "pixels/convert.h"
#include "support/picture.h"
#include "video/h264.h"
#include "video/live_decoder.h"
#include "video/openh264_encoder.h"

namespace qz::picture {
using test::Bgr, test::distance, test::test_picture;
namespace {

constexpr Size size{320, 240};
constexpr Bgr red{30, 40, 200}, blue{220, 60, 20};
constexpr Wanted everything{true, true};

TEST(H264, FindsKeyFrames) {
    struct Case {
        Bytes unit;
        bool key;
    };
    for (const auto& [unit, key] : {
             Case{{0, 0, 0, 1, 0x65}, true},
             Case{{0, 0, 1, 0x65}, true},
             Case{{0, 0, 0, 1, 0x67, 100, 0, 0, 1, 0x65}, true},
             Case{{0, 0, 0, 1, 0x41, 5, 0x65}, false},
             Case{{0, 0, 1}, false},
             Case{{}, false},
             Case{{0, 0, 0, 2, 0x65, 0x88}, true},  // lengths in place of start codes
             Case{{0, 0, 0, 2, 0x67, 0x88, 0, 0, 0, 1, 5}, true},
             Case{{0, 0, 0, 9, 0x65, 0x88}, false},
         })
        EXPECT_EQ(h264_keyframe(unit), key) << to_hex(unit);
}

TEST(H264, ChecksWhatHardwareMade) {
    struct Case {
        Bytes unit;
        std::string refusal;
    };
    for (const auto& [unit, refusal] : {
             Case{{0, 0, 0, 0, 1, 0x67, 100, 0, 0, 1, 0x68, 1, 0, 0, 1, 0x65, 1}, ""},
             Case{{0, 0, 1, 0x41, 1}, ""},
             Case{{9, 0, 0, 1, 0x41, 1}, "аппаратный H264: выход не Annex B"},
             Case{{0, 0, 0, 2, 0x65, 0x88}, "аппаратный H264: нет Annex B VCL"},
             Case{{0, 0, 1, 0x67, 100, 1}, "аппаратный H264: нет Annex B VCL"},
             Case{{0, 0, 1, 0x67, 77, 0, 0, 1, 0x65}, "аппаратный H264: SPS не High profile"},
             Case{{0, 0, 1, 0xe5, 1}, "аппаратный H264: forbidden_zero_bit"},
             Case{{0, 0, 1, 0x41, 0, 0, 1}, "аппаратный H264: пустой NAL"},
         }) {
        const auto found = inspect_annex_b(unit);
        EXPECT_EQ(found ? "" : found.error().text, refusal) << to_hex(unit);
    }
}

TEST(Quantiser, FollowsTheSizeOfTheFrames) {
    for (const auto& [bitrate, start] : {std::pair{1'000'000u, 40},
                                         {1'500'000u, 40},
                                         {3'000'000u, 36},
                                         {4'500'000u, 32},
                                         {6'000'000u, 28},
                                         {20'000'000u, 28}})
        EXPECT_EQ(start_quantiser(bitrate), start) << bitrate;
    const EncoderConfig config{size, 2'000'000, 33};  // 8250 bytes a frame
    for (const auto& [bytes, next] :
         {std::pair{17'000, 33}, {9'100, 31}, {8'250, 30}, {6'000, 29}, {4'000, 28}, {2'000, 27}})
        EXPECT_EQ(next_quantiser(30, bytes, config), next) << bytes;
    EXPECT_EQ(next_quantiser(50, 17'000, config), 51);
    EXPECT_EQ(next_quantiser(19, 0, config), 18);
}

class Stream : public testing::Test {
protected:
    Bytes encode(Bgr colour, bool key = false, std::uint32_t at = 0) {
        Bytes i420(size.yuv_bytes()), unit;
        pixels::bgra_to_i420(test_picture(size, colour, at), size, i420);
        EXPECT_TRUE(encoder.encode_into(i420, ++frames * 330'000, key, unit));
        return unit;
    }
    std::string failure(std::uint32_t frame, Size claimed, bool key, ByteView unit) {
        const auto decoded = decoder.push_wanted(frame, claimed, key, unit, everything);
        return decoded ? "" : decoded.error().text;
    }

    Oh264Encoder encoder = *Oh264Encoder::open({size, 700'000, 50});
    LiveDecoder decoder;
    int frames = 0;
};

TEST_F(Stream, GivesEachPictureAtOnceAndSettlesOnItsColour) {
    for (int frame = 0; frame < 20; ++frame) {
        const auto colour = frame < 10 ? red : blue;
        const auto unit = encode(colour);
        const auto decoded = decoder.push_wanted(frame, size, h264_keyframe(unit), unit, everything);
        ASSERT_TRUE(decoded && *decoded) << frame;
        EXPECT_EQ((*decoded)->nv12->size(), size.yuv_bytes());
        const int off = distance(*(*decoded)->bgra, size, colour);
        EXPECT_LE(off, frame % 10 < 5 ? 40 : 6) << frame;
    }
}

TEST_F(Stream, SharesThePictureOfAStillScreen) {
    const auto still = encode(red), other = encode(blue, true);
    auto show = [&, frame = 0u](const Bytes& unit, Wanted wanted) mutable {
        return **decoder.push_wanted(++frame, size, true, unit, wanted);
    };
    const auto first = show(still, {.nv12 = true}), second = show(still, everything), third = show(still, everything);
    EXPECT_FALSE(first.bgra);
    EXPECT_EQ(second.nv12, first.nv12);
    EXPECT_EQ(third.bgra, second.bgra);
    EXPECT_NE(show(other, everything).nv12, first.nv12);
    EXPECT_LE(distance(*third.bgra, size, red), 40);  // untouched by what came later
}

TEST_F(Stream, WantsAKeyFrameAfterAGap) {
    const std::string need = "нужен полный кадр";
    EXPECT_EQ(failure(9, size, false, encode(red)), need);
    EXPECT_EQ(failure(10, size, true, encode(red, true)), "");
    const auto next = encode(blue), skipped = encode(red), late = encode(blue);
    EXPECT_EQ(failure(11, size, false, next), "");
    EXPECT_EQ(failure(13, size, false, late), need);
    EXPECT_EQ(failure(14, size, false, encode(red)), need);
    const auto key = encode(red, true);
    EXPECT_EQ(failure(15, size, true, key), "");
    EXPECT_EQ(failure(16, {320, 200}, false, encode(red)), need);
    EXPECT_EQ(failure(17, size, true, {}), need);
}

TEST_F(Stream, BelievesNoSizeAndNoBytes) {
    const auto key = encode(red, true);
    for (const Size claimed :
         {Size{0, 0}, Size{321, 240}, Size{4098, 240}, Size{320, 2162}, Size{0xfffffffe, 0xfffffffe}})
        EXPECT_THAT(failure(1, claimed, true, key), testing::HasSubstr("недопустимый размер")) << claimed.width;
    EXPECT_EQ(failure(1, {640, 480}, true, key), "декодер не дал кадр");
    auto broken = key;
    for (std::size_t i = 60; i < broken.size(); i += 7) broken[i] ^= 0x55;
    EXPECT_NE(failure(1, size, true, broken), "");
    EXPECT_EQ(failure(2, size, true, key), "");
}

TEST(Oh264Encoder, KeepsToTheRateByTheLibraryToo) {
    for (const auto control : {RateControl::library, RateControl::library_fast}) {
        auto encoder = *Oh264Encoder::open({size, 1'000'000, 33}, control);
        Bytes i420(size.yuv_bytes()), unit;
        std::size_t bytes = 0;
        for (int frame = 0; frame < 60; ++frame) {
            pixels::bgra_to_i420(test_picture(size, {std::uint8_t(4 * frame), 80, 160}, frame * 5), size, i420);
            ASSERT_TRUE(encoder.encode_into(i420, frame * 330'000, frame == 30, unit));
            ASSERT_FALSE(unit.empty());
            EXPECT_TRUE(h264_keyframe(unit) || frame % 30 != 0);
            bytes += unit.size();
        }
        EXPECT_LT(bytes, 2 * 1'000'000 / 8 * 2);
    }
}

TEST(Oh264Encoder, MakesNoFrameThatIsTooLargeToSend) {
    constexpr Size screen{1920, 1080};
    std::mt19937 random(1);
    Bytes i420(screen.yuv_bytes()), unit;
    for (auto& byte : i420) byte = std::uint8_t(80 + random() % 96);
    for (const auto control : {RateControl::frame_sizes, RateControl::library}) {
        auto encoder = *Oh264Encoder::open({screen, 20'000'000, 33}, control);
        LiveDecoder decoder;
        for (std::uint32_t frame = 0; frame < 3; ++frame) {
            ASSERT_TRUE(encoder.encode_into(i420, frame * 330'000, false, unit));
            EXPECT_LE(unit.size(), largest_unit);
            EXPECT_TRUE(decoder.push_wanted(frame, screen, h264_keyframe(unit), unit, everything));
        }
    }
}

}  // namespace
}  // namespace qz::picture
