#include <gmock/gmock.h>

#include <numeric>
#include <random>

#include "pixels/convert.h"
#include "support/decoder.h"
#include "support/picture.h"
#include "video/h264.h"
#include "video/openh264_choices.h"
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

TEST(H264, MovesPicturesInTheOrderOfDisplay) {
    struct Case {
        int bits;
        std::uint32_t order;
        Bytes unit, moved;
    };
    // Three numbers of one bit and 4 bits of the frame's number come before.
    for (const auto& [bits, order, unit, moved] : {
             Case{4, 5, {0, 0, 1, 0x41, 0xe2, 0x50, 0x80}, {0, 0, 1, 0x41, 0xe2, 0xb0, 0x80}},
             Case{4, 8, {0, 0, 1, 0x41, 0xe2, 0x50, 0x80}, {0, 0, 1, 0x41, 0xe3, 0x10, 0x80}},
             Case{16, 0, {0, 0, 1, 0x41, 0xe2, 0, 4, 1, 0x80}, {0, 0, 1, 0x41, 0xe2, 0, 0, 3, 1, 0x80}},
             Case{16, 2, {0, 0, 1, 0x41, 0xe2, 0, 0, 3, 1, 0x80}, {0, 0, 1, 0x41, 0xe2, 0, 4, 1, 0x80}},
             Case{4,
                  5,
                  {0, 0, 1, 0x68, 0xe2, 0x50, 0, 0, 1, 0x41, 0xe2, 0x50, 0x80, 0, 0, 1, 0x41, 0xe2, 0x50, 0x80},
                  {0, 0, 1, 0x68, 0xe2, 0x50, 0, 0, 1, 0x41, 0xe2, 0xb0, 0x80, 0, 0, 1, 0x41, 0xe2, 0xb0, 0x80}},
         }) {
        auto changed = unit;
        set_order(changed, {.frame_number_bits = 4, .order_bits = bits}, order);
        EXPECT_EQ(to_hex(changed), to_hex(moved)) << order;
    }
}

TEST(H264, ReadsTheWidthsOfFieldsAndBelievesNoHugeOne) {
    const auto fields = slice_fields(Bytes{0, 0, 1, 0x67, 66, 0, 30, 0b11111011, 0b10000000});
    ASSERT_TRUE(fields);
    EXPECT_EQ(fields->frame_number_bits, 4);
    EXPECT_EQ(fields->order_bits, 4);
    EXPECT_FALSE(slice_fields(Bytes{0, 0, 1, 0x67, 66, 0, 30, 0x80, 0, 0, 0, 0x80, 0, 0, 0, 0b11101110}));
}

TEST(H264, MakesAGreyPictureOfAnySize) {
    for (const Size size : {Size{320, 240}, Size{3840, 2160}, Size{1366, 768}}) {
        const auto shown = test::Decoder().decode(1, size, true, grey_picture(size), everything);
        ASSERT_TRUE(shown && *shown) << size.width;
        EXPECT_TRUE(std::ranges::all_of(*(*shown)->nv12, [](auto sample) { return sample == 128; }));
    }
}

class Stream : public testing::Test {
protected:
    Bytes encode(Bgr colour, bool key = false, std::uint32_t at = 0) {
        Bytes i420(size.yuv_bytes()), unit;
        pixels::bgra_to_i420(test_picture(size, colour, at), size, i420);
        EXPECT_TRUE(encoder.encode_into(i420, ++frames * 330'000, key ? Key::now : Key::no, unit));
        return unit;
    }
    std::string failure(std::uint32_t frame, Size claimed, bool key, ByteView unit) {
        const auto decoded = decoder.decode(frame, claimed, key, unit, everything);
        return decoded ? "" : decoded.error().text;
    }

    Oh264Encoder encoder = *Oh264Encoder::open({size, 700'000, 50});
    test::Decoder decoder;
    int frames = 0;
};

TEST_F(Stream, GivesEachPictureAtOnceAndSettlesOnItsColour) {
    for (int frame = 0; frame < 20; ++frame) {
        const auto colour = frame < 10 ? red : blue;
        const auto unit = encode(colour);
        const auto decoded = decoder.decode(frame, size, h264_keyframe(unit), unit, everything);
        ASSERT_TRUE(decoded && *decoded) << frame;
        EXPECT_EQ((*decoded)->nv12->size(), size.yuv_bytes());
        const int off = distance(*(*decoded)->bgra, size, colour);
        EXPECT_LE(off, frame % 10 < 5 ? 40 : 6) << frame;
    }
}

TEST_F(Stream, TellsWhatChangedAndPaintsOverNoPictureInUse) {
    const auto still = encode(red), other = encode(blue, true);
    auto show = [&, frame = 0u](const Bytes& unit, Wanted wanted) mutable {
        return **decoder.decode(++frame, size, true, unit, wanted);
    };
    const auto first = show(still, {.nv12 = true}), second = show(still, everything);
    EXPECT_FALSE(first.bgra);
    EXPECT_FALSE(first.changed.empty());
    EXPECT_TRUE(second.changed.empty());
    // On the one canvas that nobody holds: what was not wanted before has to be there, too.
    const auto* free = show(other, {.nv12 = true}).nv12->data();
    const auto third = show(still, everything);
    EXPECT_EQ(third.nv12->data(), free);
    for (const auto& picture : {second, third}) EXPECT_LE(distance(*picture.bgra, size, red), 40);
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
         {Size{0, 0}, Size{321, 240}, Size{4098, 240}, Size{320, 4098}, Size{4096, 2322}, Size{0xfffffffe, 0xfffffffe}})
        EXPECT_THAT(failure(1, claimed, true, key), testing::HasSubstr("недопустимый размер")) << claimed.width;
    EXPECT_EQ(failure(1, {640, 480}, true, key), "декодер не дал кадр");
    auto broken = key;
    for (std::size_t i = 60; i < broken.size(); i += 7) broken[i] ^= 0x55;
    EXPECT_NE(failure(1, size, true, broken), "");
    EXPECT_EQ(failure(2, size, true, key), "");
}

// What a specialist sees of one PC, over a road that carries just the bit rate.
class Screen {
public:
    static constexpr Size size{960, 540};
    static constexpr std::uint32_t bitrate = 1'000'000;

    // The likeness of what arrives, in dB. The screen changes every 33 ms at most; a still one is sent again when the
    // encoder asks for that, until `end`.
    double show(const Bytes& bgra, Clock::duration time) {
        Bytes i420(size.yuv_bytes()), unit;
        pixels::bgra_to_i420(bgra, size, i420);
        const auto end = now + time;
        while (now < end) {
            EXPECT_TRUE(encoder.encode_into(i420, now / 100ns, Key::no, unit));
            largest = std::max(largest, unit.size());
            bytes += unit.size();
            keys += h264_keyframe(unit);
            shown = decoder.decode(++frames, size, h264_keyframe(unit), unit, {.nv12 = true}).value()->nv12;
            const auto wait = encoder.refine_in();
            now = wait ? now + 33ms + std::chrono::milliseconds(int(*wait)) : end;
        }
        now = end;
        return test::likeness(*shown, i420, size);
    }

    Oh264Encoder encoder = *Oh264Encoder::open({size, bitrate, 33});
    test::Decoder decoder;
    SharedBytes shown;
    Clock::duration now{};
    std::uint32_t frames = 0, keys = 0;
    std::size_t largest = 0, bytes = 0;
};

TEST(Oh264Encoder, ShowsANewPageAtOnceAndThenExactly) {
    Screen screen;
    for (const std::uint32_t page : {1, 2, 3, 4}) {
        const auto text = test::text_page(Screen::size, page);
        screen.largest = 0;
        EXPECT_GT(screen.show(text, 1ms), 20) << page;
        EXPECT_LT(screen.largest, Screen::bitrate / 8 * 2 / 5) << page;  // 400 ms of the road
        EXPECT_GT(screen.show(text, 4s), 45) << page;                    // the library alone stops at 42
        EXPECT_FALSE(screen.encoder.refine_in());
        const auto sent = screen.bytes;
        screen.show(text, 1ms);
        EXPECT_LT(screen.bytes - sent, 2000) << "nothing is left to send";
    }
    EXPECT_LE(screen.keys, 4u);
}

// A window reaches down to just below the edge of a block, and has a thin frame.
TEST(Oh264Encoder, KeepsTheEdgeOfAWindowSharp) {
    constexpr auto row = Screen::size.width * 4;
    for (const std::uint8_t shade : {255, 240, 220, 200}) {
        Bytes desktop(Screen::size.bgra_bytes());
        std::fill_n(desktop.begin(), 259 * row, shade);
        std::fill_n(desktop.begin() + 259 * row, row, std::uint8_t(20));
        EXPECT_GT(Screen().show(desktop, 1s), 50) << int(shade);
    }
}

// The library gets to know them once nothing changes, and its own stream goes on as if they had not been.
TEST(Oh264Encoder, ShowsSmallChangesBeforeTheyAreCoded) {
    constexpr Size size{960, 540};
    constexpr std::size_t line = 260 * size.width + 400;
    for (const std::uint32_t bitrate : {5'000'000, 20'000'000}) {  // with and without CABAC
        auto encoder = *Oh264Encoder::open({size, bitrate, 33});
        test::Decoder decoder, library;
        const auto empty = test::text_page(size, 1);
        auto page = empty;
        Bytes i420(size.yuv_bytes()), unit;
        std::int64_t time = 0;
        for (std::uint32_t frame = 0; frame < 80; ++frame, time += 1'000'000) {
            const bool changed = frame >= 10 && frame % 7 && !encoder.unfinished();
            if (changed && frame % 11 == 0)
                page = empty;
            else if (changed)
                std::fill_n(&page[(line + frame) * 4], 4 * 6, std::uint8_t(3 * frame));
            pixels::bgra_to_i420(page, size, i420);
            const bool key = frame % 34 == 0;
            ASSERT_TRUE(encoder.encode_into(i420, time, key ? Key::now : Key::no, unit, changed));
            const auto shown = decoder.decode(frame, size, h264_keyframe(unit), unit, {.nv12 = true});
            ASSERT_TRUE(shown && *shown) << frame;
            // Whose last usual picture nobody wanted, that one leaves previews to the library.
            const auto decoded = library.decode(frame, size, h264_keyframe(unit), unit, {.nv12 = is_preview(unit)});
            ASSERT_TRUE(decoded) << frame;
            if (is_preview(unit)) EXPECT_TRUE(std::ranges::equal(*(*decoded)->nv12, *(*shown)->nv12)) << frame;
            if (changed && !key) {
                const auto row = [&](ByteView yuv) { return to_hex(yuv.subspan(line + frame, 6)); };
                if (frame % 11) EXPECT_EQ(row(*(*shown)->nv12), row(i420)) << frame;
                EXPECT_LT(unit.size(), 8 * 400) << frame;
            }
            if (frame > 5) EXPECT_GT(test::likeness(*(*shown)->nv12, i420, size), 40) << frame;
        }
        for (int i = 0; i == 0 || (encoder.refine_in() && i < 60); ++i, time += 1'000'000)
            ASSERT_TRUE(encoder.encode_into(i420, time, Key::no, unit));
        ASSERT_TRUE(encoder.encode_into(i420, time, Key::no, unit, true));
        EXPECT_LT(unit.size(), 40) << "a program painted the same again";
        std::fill_n(&page[line * 4], 4 * 6, std::uint8_t(99));
        pixels::bgra_to_i420(page, size, i420);
        ASSERT_TRUE(encoder.encode_into(i420, time, Key::no, unit, true));
        EXPECT_FALSE(decoder.decode(80, size, false, ByteView(unit).first(unit.size() / 2), {.nv12 = true}));
    }
}

TEST(Oh264Encoder, KeepsToTheRateInMotion) {
    Screen screen;
    screen.show(test::text_page(Screen::size, 1), 2s);
    screen.bytes = 0;
    double least = 99;
    for (std::uint32_t frame = 0; frame < 90; ++frame)
        least = std::min(
            least, screen.show(test::test_picture(Screen::size, {std::uint8_t(2 * frame), 80, 160}, 5 * frame), 33ms));
    EXPECT_LT(screen.bytes, Screen::bitrate / 8 * 7 / 2);  // 3 s, and half a second in advance
    EXPECT_GT(least, 20);
}

TEST(Oh264Encoder, FollowsAFilmInWhichEverythingMoves) {
    constexpr std::uint32_t side = 1200, cell = 12;
    std::mt19937 random(1);
    std::vector<int> shades(side * side / cell);
    for (auto& shade : shades) shade = int(random() % 200);
    const auto soft = [&](std::uint32_t x, std::uint32_t y) {
        const auto* at = &shades[y / cell * side / cell + x / cell];
        const int u = int(x % cell), v = int(y % cell), w = cell;
        return ((at[0] * (w - u) + at[1] * u) * (w - v) + (at[side / cell] * (w - u) + at[side / cell + 1] * u) * v) /
               (w * w);
    };
    Screen screen;
    double likeness = 0;
    for (std::uint32_t frame = 0; frame < 30; ++frame) {
        Bytes bgra;
        for (std::uint32_t y = 0; y < Screen::size.height; ++y)
            for (std::uint32_t x = 0; x < Screen::size.width; ++x)
                bgra.insert(bgra.end(), 4, std::uint8_t(soft(x + 7 * frame, y + 3 * frame)));
        likeness = screen.show(bgra, frame ? 33ms : 5s);
    }
    EXPECT_GT(likeness, 30);
    EXPECT_LE(screen.keys, 2u);
}

// A picture that takes long makes the next one come late; that must not make it look like a new page after a pause.
TEST(Oh264Encoder, ShowsTextFluentlyThatIsScrolledFast) {
    constexpr Size size{960, 540}, scroll{960, 9000};
    constexpr std::uint32_t bitrate = 1'000'000;
    const auto text = test::text_page(scroll, 1);
    auto encoder = *Oh264Encoder::open({size, bitrate, 33});
    Bytes i420(size.yuv_bytes()), unit;
    std::vector<Clock::duration> gaps;
    for (Clock::duration now{}; now < 4s; now += gaps.back()) {
        const auto row = now < 1s ? 0 : std::size_t((now - 1s) / 1ms * 5 / 2);  // 80 a picture
        pixels::bgra_to_i420(ByteView(text).subspan(row * size.width * 4, size.bgra_bytes()), size, i420);
        ASSERT_TRUE(encoder.encode_into(i420, now / 100ns, Key::no, unit));
        gaps.push_back(std::max<Clock::duration>(33ms, std::chrono::microseconds(unit.size() * 8'000'000 / bitrate)));
    }
    const auto middle = gaps.end() - gaps.size() / 4;
    EXPECT_LT(std::accumulate(middle, gaps.end(), Clock::duration{}) / (gaps.end() - middle), 80ms);
}

TEST(Oh264Encoder, SearchesEverywhereOnlyForScrolledText) {
    Screen screen;
    const auto text = test::text_page(Screen::size, 1);
    screen.show(text, 1ms);
    auto asked = searches_decided();
    Bytes scrolled(text.begin() + 24 * Screen::size.width * 4, text.end());
    append(scrolled, ByteView(test::text_page(Screen::size, 2)).first(text.size() - scrolled.size()));
    screen.show(scrolled, 1ms);
    EXPECT_GT(searches_decided(), asked) << "the library decides by itself";
}

// What is too much for one frame can be read from the top on, and then gets sharp.
TEST(Oh264Encoder, ShowsALargePageInParts) {
    constexpr Size size{2560, 1440}, upper{2560, 160};
    auto encoder = *Oh264Encoder::open({size, 30'000'000, 33});
    test::Decoder decoder;
    std::mt19937 random(1);
    Bytes i420(size.yuv_bytes(), 128), unit;
    std::int64_t time = 0;
    std::uint32_t frame = 0, keys = 0;
    const auto send = [&] {
        EXPECT_TRUE(encoder.encode_into(i420, time, Key::no, unit));
        EXPECT_LE(unit.size(), largest_unit);
        time += 3'000'000;
        keys += h264_keyframe(unit);
        return (*decoder.decode(frame++, size, h264_keyframe(unit), unit, {.nv12 = true}))->nv12;
    };
    for (int page = 0; page < 2; ++page) {
        for (std::size_t at = 0; at < size.area(); ++at) i420[at] = random() % 2 ? 180 : 90;
        auto shown = send();
        EXPECT_GT(test::likeness(*shown, i420, upper), 24);
        EXPECT_LT(test::likeness(*shown, i420, size), 20);
        int parts = 1;
        for (; encoder.unfinished() && parts < 10; ++parts) shown = send();
        EXPECT_GT(parts, 1);
        EXPECT_GT(test::likeness(*shown, i420, size), 24);
        for (int i = 0; encoder.refine_in() && i < 60; ++i) shown = send();
        EXPECT_GT(test::likeness(*shown, i420, size), 40);
    }
    EXPECT_EQ(keys, 1u);
}

TEST(Oh264Encoder, MakesNoFrameThatIsTooLargeToSend) {
    constexpr Size screen{1920, 1080};
    std::mt19937 random(1);
    Bytes i420(screen.yuv_bytes()), unit;
    for (auto& byte : i420) byte = std::uint8_t(80 + random() % 96);
    auto encoder = *Oh264Encoder::open({screen, 30'000'000, 33});
    test::Decoder decoder;
    for (std::uint32_t frame = 0; frame < 3; ++frame) {
        ASSERT_TRUE(encoder.encode_into(i420, frame * 330'000, Key::no, unit));
        EXPECT_LE(unit.size(), largest_unit);
        EXPECT_TRUE(decoder.decode(frame, screen, h264_keyframe(unit), unit, everything));
    }
}

}  // namespace
}  // namespace qz::picture
