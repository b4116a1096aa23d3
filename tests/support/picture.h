// Pictures to encode, and how near a decoded one comes.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <random>

#include "base/bytes.h"
#include "pixels/size.h"

namespace qz::test {

struct Bgr {
    std::uint8_t b = 0, g = 0, r = 0;
};

// One colour with a grey grid, so that there is something to code; `at` moves the grid.
inline Bytes test_picture(Size size, Bgr colour, std::uint32_t at = 0) {
    Bytes bgra;
    bgra.reserve(size.bgra_bytes());
    for (std::uint32_t y = 0; y < size.height; ++y)
        for (std::uint32_t x = 0; x < size.width; ++x) {
            const bool line = (x + at) % 32 == 0 || y % 32 == 0;
            const auto [b, g, r] = line ? Bgr{90, 90, 90} : colour;
            bgra.insert(bgra.end(), {b, g, r, 255});
        }
    return bgra;
}

// Something like text, black on white; other numbers give other letters.
inline Bytes text_page(Size size, std::uint32_t number) {
    constexpr std::uint32_t width = 8, height = 16;
    std::mt19937 random(number);
    Bytes bgra(size.bgra_bytes(), 255);
    for (std::uint32_t top = 4; top + height <= size.height; top += height)
        for (std::uint32_t left = 8, end = left + random() % size.width / 2; left + width <= end; left += width) {
            if (random() % 6 == 0) continue;  // between words
            auto strokes = random();
            for (std::uint32_t i = 0; i < 32; ++i, strokes >>= 1)
                if (strokes & 1) std::fill_n(&bgra[((top + i / 4 + 2) * size.width + left + i % 4 + 1) * 4], 3, 0);
        }
    return bgra;
}

// In dB, by the luma of two YUV pictures: 20 is blurred, 30 readable, 40 sharp.
inline double likeness(ByteView a, ByteView b, Size size) {
    double sum = 0.01;
    for (std::size_t i = 0; i < size.area(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    return 10 * std::log10(255.0 * 255 * double(size.area()) / sum);
}

// How far the pixel in the middle of the first grid cell is from a colour, in its worst channel.
inline int distance(ByteView bgra, Size size, Bgr colour) {
    const auto* pixel = &bgra[(std::size_t(16) * size.width + 16) * 4];
    return std::max({std::abs(pixel[0] - colour.b), std::abs(pixel[1] - colour.g), std::abs(pixel[2] - colour.r)});
}

}  // namespace qz::test
