// Pictures to encode, and how near a decoded one comes.
#pragma once
#include <algorithm>
#include <cstdlib>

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

// How far the pixel in the middle of the first grid cell is from a colour, in its worst channel.
inline int distance(const Bytes& bgra, Size size, Bgr colour) {
    const auto* pixel = &bgra[(std::size_t(16) * size.width + 16) * 4];
    return std::max({std::abs(pixel[0] - colour.b), std::abs(pixel[1] - colour.g), std::abs(pixel[2] - colour.r)});
}

}  // namespace qz::test
