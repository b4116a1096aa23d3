/*
 * Compares the pixel conversions, the chroma of AVC444, downscaling and the cutting into bands
 * with plain integer formulas or with bytes worked out by hand. Seeded noise goes through the
 * functions under test, and the expected values are computed one at a time by yuv, rgb or a local
 * mean. Larger pictures count their mismatches in one number that must be zero, so a failure
 * prints a line for the picture and not for each pixel. Some buffers are filled with 7 beforehand,
 * to show whether a call wrote to them.
 */
#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "pixels/avc444.h"
#include "pixels/bands.h"
#include "pixels/convert.h"
#include "pixels/downscale.h"

namespace qz::pixels {
namespace {

using testing::Each;
using testing::ElementsAre;

// The fixed seed gives the same bytes in every run, so a failure can be repeated. The alpha bytes
// are noise too.
Bytes noise(std::size_t size, unsigned seed = 1) {
    std::mt19937 random(seed);
    Bytes bytes(size);
    for (auto& byte : bytes) byte = std::uint8_t(random());
    return bytes;
}

// The formulas in their plainest form.
struct Yuv {
    int y, u, v;
};
// The shift rounds down for negative sums as well: full red gives U = (-9690 + 128 >> 8) + 128 =
// -38 + 128 = 90.
Yuv yuv(int b, int g, int r) {
    return {((66 * r + 129 * g + 25 * b + 128) >> 8) + 16, ((-38 * r - 74 * g + 112 * b + 128) >> 8) + 128,
            ((112 * r - 94 * g - 18 * b + 128) >> 8) + 128};
}
Yuv yuv_at(const Bytes& bgra, Size size, std::size_t x, std::size_t y) {
    const auto* p = &bgra[(y * size.width + x) * 4];
    return yuv(p[0], p[1], p[2]);
}
// The values come in the order blue, green, red, so that they can be compared with the bytes of a
// pixel by index.
std::array<int, 3> rgb(Yuv c) {
    const auto clamp = [](int value) { return std::clamp(value >> 8, 0, 255); };
    const int luma = 298 * (c.y - 16) + 128;
    return {clamp(luma + 516 * (c.u - 128)), clamp(luma - 100 * (c.u - 128) - 208 * (c.v - 128)),
            clamp(luma + 409 * (c.v - 128))};
}

TEST(Convert, KnownColours) {
    struct Case {
        std::array<std::uint8_t, 3> bgr;
        std::array<std::uint8_t, 3> yuv;
    };
    for (const auto& [bgr, expected] : {Case{{255, 255, 255}, {235, 128, 128}}, Case{{0, 0, 0}, {16, 128, 128}},
                                        Case{{0, 0, 255}, {82, 90, 240}}, Case{{255, 0, 0}, {41, 240, 110}}}) {
        Bytes bgra, i420(6);
        // The alpha of 9 must not show in the result. Four equal pixels make four lumas and a
        // single U and V, the six bytes of i420.
        for (int i = 0; i < 4; ++i) bgra.insert(bgra.end(), {bgr[0], bgr[1], bgr[2], 9});
        bgra_to_i420(bgra, {2, 2}, i420);
        const auto [y, u, v] = expected;
        EXPECT_THAT(i420, ElementsAre(y, y, y, y, u, v));
    }
}

// Narrow, odd numbers of vector steps, and pictures that are cut into bands.
TEST(Convert, EveryPixelFollowsTheFormulas) {
    // A width of 34 is one step of 32 and two pixels over; 10 and 16 are less than a step, and
    // 1920 is sixty whole ones.
    for (const Size size : {Size{2, 2}, Size{10, 4}, Size{16, 6}, Size{34, 130}, Size{1920, 256}}) {
        SCOPED_TRACE(size.width);
        const auto bgra = noise(size.bgra_bytes());
        const std::size_t area = size.area(), half = size.width / 2;
        Bytes i420(size.yuv_bytes()), nv12(i420.size()), point(i420.size());
        bgra_to_i420(bgra, size, i420);
        bgra_to_nv12(bgra, size, nv12);
        bgra_to_nv12(bgra, size, point, Chroma::corner);
        std::size_t wrong = 0;
        for (std::size_t y = 0; y < size.height; ++y)
            for (std::size_t x = 0; x < size.width; ++x) {
                const int luma = yuv_at(bgra, size, x, y).y;
                const auto at = y * size.width + x;
                wrong += i420[at] != luma || nv12[at] != luma || point[at] != luma;
            }
        for (std::size_t j = 0; j < size.height / 2; ++j)
            for (std::size_t i = 0; i < half; ++i) {
                int mean[3];
                for (int c = 0; c < 3; ++c) {
                    const auto at = [&](std::size_t x, std::size_t y) { return bgra[(y * size.width + x) * 4 + c]; };
                    // Adding 2 before the shift rounds the mean of the four pixels half up: a sum
                    // of 6 gives 2, a sum of 5 gives 1.
                    mean[c] = (at(2 * i, 2 * j) + at(2 * i + 1, 2 * j) + at(2 * i, 2 * j + 1) +
                               at(2 * i + 1, 2 * j + 1) + 2) >>
                              2;
                }
                const auto block = yuv(mean[0], mean[1], mean[2]), corner = yuv_at(bgra, size, 2 * i, 2 * j);
                // For 10 by 4 pixels, block i = 1, j = 1 has its planar U at 40 + 5 + 1 = 46 and V
                // ten bytes on, at 56; as a pair they lie at 40 + 10 + 2 = 52 and 53.
                const auto planar = area + j * half + i, pair = area + j * size.width + 2 * i;
                wrong += i420[planar] != block.u || i420[planar + area / 4] != block.v;
                wrong += nv12[pair] != block.u || nv12[pair + 1] != block.v;
                wrong += point[pair] != corner.u || point[pair + 1] != corner.v;
            }
        EXPECT_EQ(wrong, 0u);

        Bytes back(size.bgra_bytes());
        // The way back is checked against the bytes in nv12, not against the source, since
        // averaged chroma and rounding have already lost some of it. The count goes on from above,
        // so an earlier mismatch fails here too.
        ASSERT_TRUE(nv12_to_bgra(nv12, size, back));
        for (std::size_t y = 0; y < size.height; ++y)
            for (std::size_t x = 0; x < size.width; ++x) {
                // The four pixels of a block share one pair; halving and doubling x drops its
                // lowest bit, so columns 2 and 3 both read the pair at 2.
                const auto pair = area + y / 2 * size.width + x / 2 * 2;
                const auto expected = rgb({nv12[y * size.width + x], nv12[pair], nv12[pair + 1]});
                const auto* p = &back[(y * size.width + x) * 4];
                wrong += p[0] != expected[0] || p[1] != expected[1] || p[2] != expected[2] || p[3] != 255;
            }
        EXPECT_EQ(wrong, 0u);
    }
}

TEST(Convert, FindsThePictureInADecodersBuffer) {
    constexpr Size size{2, 2};
    const Bytes white{235, 235, 235, 235, 128, 128}, black{16, 16, 16, 16, 128, 128};
    // Rows of 4 bytes and room for 4 rows of luma, so the chroma starts at byte 16, and the whole
    // takes 24 bytes.
    const Bytes padded{235, 235, 0, 0, 235, 235, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 128, 128, 0, 0, 0, 0, 0, 0};
    auto two = black, more = white;
    append(two, white);
    append(more, ByteView(black).first(5));
    Bytes bgra(16);
    struct Case {
        const char* what;
        Bytes nv12;
        Nv12Layout layout;
    };
    // Every case has to come out white, and the black picture would give 0, so the result tells
    // which bytes were read. With two whole pictures the last one counts, with an incomplete
    // second one the first. A layout narrower than the picture, or one that needs more bytes than
    // there are, gives the same result as none.
    for (const auto& [what, nv12, layout] :
         {Case{"tight", white, {}}, Case{"padded", padded, {4, 4}}, Case{"last of two", two, {}},
          Case{"first of one and a bit", more, {}}, Case{"layout too small", white, {1, 2}},
          Case{"layout too large", white, {4, 4}}}) {
        std::ranges::fill(bgra, 7);
        ASSERT_TRUE(nv12_to_bgra(nv12, size, bgra, layout)) << what;
        EXPECT_THAT(bgra, Each(255)) << what;
    }
    // One byte of input missing, a width of zero and an output one byte short are each refused,
    // and none of them may touch the output.
    std::ranges::fill(bgra, 7);
    EXPECT_EQ(nv12_to_bgra(ByteView(white).first(5), size, bgra).error().text, "кадр NV12 короткий");
    EXPECT_EQ(nv12_to_bgra(white, {0, 2}, bgra).error().text, "кадр NV12 пустой");
    EXPECT_EQ(nv12_to_bgra(white, size, std::span(bgra).first(15)).error().text, "кадр NV12 пустой");
    EXPECT_THAT(bgra, Each(7));
}

TEST(Convert, PacksTheDecodersPlanes) {
    // Rows are longer than the picture, 6 bytes for 4 lumas and 3 for 2 chroma values; the zeros
    // between them must not reach the output.
    const Bytes y{1, 2, 3, 4, 0, 0, 5, 6, 7, 8, 0, 0}, u{10, 11, 0}, v{20, 21, 0};
    Bytes nv12(12);
    i420_to_nv12({y.data(), u.data(), v.data(), 6, 3}, {4, 2}, nv12);
    EXPECT_THAT(nv12, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 10, 20, 11, 21));
}

TEST(Avc444, BringsBackTheChromaOfEveryPixel) {
    for (const Size size : {Size{2, 2}, Size{22, 130}}) {
        const auto bgra = noise(size.bgra_bytes());
        Bytes main(size.yuv_bytes()), planar(main.size()), auxiliary(main.size()), back(bgra.size());
        bgra_to_nv12(bgra, size, main, Chroma::corner);
        bgra_to_aux(bgra, size, planar);
        // The planar picture holds its lumas, then a quarter of the area in U and as much in V. It
        // is tightly packed, so the row lengths passed on are the width and half of it.
        const auto *u = &planar[size.area()], *v = u + size.area() / 4;
        i420_to_nv12({planar.data(), u, v, size.width, size.width / 2}, size, auxiliary);
        ASSERT_TRUE(compose_avc444(main, auxiliary, size, back));
        std::size_t wrong = 0;
        for (std::size_t i = 0; i < size.area(); ++i) {
            // Each pixel is expected to return with its own chroma, as if converted alone; an
            // average over the block would show up as a mismatch in noise.
            const auto expected = rgb(yuv(bgra[4 * i], bgra[4 * i + 1], bgra[4 * i + 2]));
            wrong += back[4 * i] != expected[0] || back[4 * i + 1] != expected[1] || back[4 * i + 2] != expected[2];
        }
        EXPECT_EQ(wrong, 0u);
        EXPECT_FALSE(compose_avc444(main, ByteView(auxiliary).subspan(1), size, back));
    }
}

// Blue values of a one-colour-channel picture, scaled.
std::vector<int> scale_blue(std::vector<std::uint8_t> blue, Size from, Size to) {
    Bytes source(from.bgra_bytes()), output(to.bgra_bytes());
    for (std::size_t i = 0; i < blue.size(); ++i) source[4 * i] = blue[i];
    EXPECT_TRUE(bgra_downscale_into(source, from, to, output));
    std::vector<int> result;
    for (std::size_t i = 0; i < output.size(); i += 4) {
        result.push_back(output[i]);
        // Scaling sets alpha to 255, while equal sizes are copied byte by byte and keep the zero
        // alpha of this source.
        EXPECT_EQ(output[i + 3], from == to ? 0 : 255);
    }
    return result;
}

// The limit that shrinks more decides: 1920 by 1080 within 1000 by 1000 has the factor 0.52, and
// the height of 562.5 is cut to 562. A picture that fits only loses an odd column or row, and a
// side never falls below 2, as with 4000 by 3.
TEST(Downscale, FitsPicturesIntoTheLimits) {
    const struct {
        Size source, largest, expected;
    } cases[] = {
        {{1920, 1080}, {1280, 720}, {1280, 720}}, {{1920, 1080}, {1000, 1000}, {1000, 562}},
        {{1366, 768}, {1920, 1080}, {1366, 768}}, {{1365, 768}, {1920, 1080}, {1364, 768}},
        {{4000, 3}, {320, 180}, {320, 2}},
    };
    for (const auto& one : cases) EXPECT_EQ(fitted(one.source, one.largest), one.expected) << one.source.width;
}

TEST(Downscale, WeighsByAreaAndRoundsAfterEachPass) {
    // Five pixels into three: the first output takes 3 parts of 10 and 2 of 20, so 70 / 5 = 14;
    // the second takes 1, 3 and 1 parts of 20, 30 and 40, so 150 / 5 = 30.
    EXPECT_THAT(scale_blue({10, 20, 30, 40, 50, 10, 20, 30, 40, 50}, {5, 2}, {3, 2}),
                ElementsAre(14, 30, 46, 14, 30, 46));
    EXPECT_THAT(scale_blue({0, 30, 90, 0, 30, 90}, {3, 2}, {2, 1}), ElementsAre(10, 70));
    EXPECT_THAT(scale_blue({0, 0, 30, 30, 90, 90}, {2, 3}, {2, 2}), ElementsAre(10, 10, 70, 70));
    // The columns pass rounds the half of 0 and 1 up to 1, and the rows pass does the same again
    // with 1 and 0.
    EXPECT_THAT(scale_blue({0, 1, 0, 0}, {2, 2}, {1, 1}), ElementsAre(1));  // not the mean of all four, 0
    EXPECT_THAT(scale_blue({3, 1, 4, 1}, {2, 2}, {2, 2}), ElementsAre(3, 1, 4, 1));
}

TEST(Downscale, IsExactForLargePictures) {
    // The first size stays below exact_in_float and is computed in float; the width of 20000 is
    // above it and takes the path in double.
    for (const auto& [from, to] : {std::pair{Size{997, 201}, Size{640, 131}}, {Size{20'000, 2}, Size{1'300, 1}}}) {
        const auto source = noise(from.bgra_bytes());
        Bytes output(to.bgra_bytes()), between(Size{to.width, from.height}.bgra_bytes());
        ASSERT_TRUE(bgra_downscale_into(source, from, to, output));
        // Adds up the units of the common axis one by one: output pixel j covers `from` of them,
        // and each source pixel is `to` units long. Adding half of `from` rounds half up.
        const auto mean = [](std::uint64_t j, std::uint64_t from, std::uint64_t to, auto value) {
            std::uint64_t sum = 0;
            for (auto unit = from * j; unit < from * (j + 1); ++unit) sum += value(unit / to);
            return std::uint8_t((sum + from / 2) / from);
        };
        // The columns come first and are rounded to bytes before the rows use them, the same order
        // as in the code under test; the other order could round differently. Only green is
        // compared.
        for (std::size_t y = 0; y < from.height; ++y)
            for (std::size_t x = 0; x < to.width; ++x)
                between[(y * to.width + x) * 4 + 1] =
                    mean(x, from.width, to.width, [&](auto k) { return source[(y * from.width + k) * 4 + 1]; });
        std::size_t wrong = 0;
        for (std::size_t y = 0; y < to.height; ++y)
            for (std::size_t x = 0; x < to.width; ++x)
                wrong += output[(y * to.width + x) * 4 + 1] !=
                         mean(y, from.height, to.height, [&](auto k) { return between[(k * to.width + x) * 4 + 1]; });
        EXPECT_EQ(wrong, 0u) << from.width;
    }
}

TEST(Downscale, RefusesWhatDoesNotFit) {
    const Bytes source(Size{4, 4}.bgra_bytes());
    Bytes output(Size{8, 8}.bgra_bytes(), 7);
    const auto scale = [&](std::size_t bytes, Size from, Size to) {
        // The output is cut to exactly the size asked for, so a refusal comes from the sizes or
        // from the length of the source.
        return bgra_downscale_into(ByteView(source).first(bytes), from, to, std::span(output).first(to.bgra_bytes()));
    };
    EXPECT_FALSE(scale(64, {4, 4}, {5, 4}));
    EXPECT_FALSE(scale(64, {4, 4}, {4, 0}));
    EXPECT_FALSE(scale(63, {4, 4}, {2, 2}));
    EXPECT_FALSE(scale(16, {1, 4}, {1, 2}));
    EXPECT_THAT(output, Each(7));
}

// 127 rows stay in one band, rounded up to an even 128, while 128 rows are split in four. 130 rows
// in four would be 32.5 each and become 34. A second argument of 8 still gives quarters, and 0
// counts as 1.
TEST(Bands, AreEvenAndAtMostFour) {
    EXPECT_EQ(band_rows(127, 8), 128u);
    EXPECT_EQ(band_rows(128, 4), 32u);
    EXPECT_EQ(band_rows(130, 4), 34u);
    EXPECT_EQ(band_rows(1080, 8), 270u);
    EXPECT_EQ(band_rows(1080, 3), 360u);
    EXPECT_EQ(band_rows(720, 1), 720u);
    EXPECT_EQ(band_rows(720, 0), 720u);
}

TEST(Bands, ServeSeveralCallersAndHandBackAFailure) {
    const auto count_rows = [] {
        for (int turn = 0; turn < 200; ++turn) {
            std::vector<int> rows(1000);
            // Each row has an int of its own, so bands can count at the same time without sharing
            // an element. A row that is left out or served twice shows as 0 or 2.
            run_bands(1000, [&](auto first, auto end) {
                for (auto row = first; row < end; ++row) ++rows[row];
            });
            EXPECT_THAT(rows, Each(1));
        }
    };
    std::jthread other(count_rows);
    count_rows();
    // The exception has to reach the caller of run_bands. The counting afterwards shows that later
    // calls still serve every row once; the other thread is joined when the test ends.
    EXPECT_THROW(run_bands(1000, [](auto, auto) { throw std::runtime_error("lost"); }), std::runtime_error);
    count_rows();
}

}  // namespace
}  // namespace qz::pixels
