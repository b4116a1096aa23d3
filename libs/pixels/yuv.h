// The integer formulas of BT.601, limited range, for one pixel.
#pragma once
#include <algorithm>
#include <cstdint>

namespace qz::pixels {

// Splits a packed pixel into its colours, turns those into luma and chroma, and packs a luma with
// its chroma back into an opaque pixel.
struct Colour {
    std::int32_t b, g, r;
};
inline Colour colour(std::uint32_t pixel) {
    return {std::int32_t(pixel & 255), std::int32_t(pixel >> 8 & 255), std::int32_t(pixel >> 16 & 255)};
}

inline std::uint8_t luma(Colour c) { return std::uint8_t(((66 * c.r + 129 * c.g + 25 * c.b + 128) >> 8) + 16); }
inline std::uint8_t chroma_u(Colour c) { return std::uint8_t(((-38 * c.r - 74 * c.g + 112 * c.b + 128) >> 8) + 128); }
inline std::uint8_t chroma_v(Colour c) { return std::uint8_t(((112 * c.r - 94 * c.g - 18 * c.b + 128) >> 8) + 128); }

// The sums are 256 times the result, with 128 added for rounding. Clamping is needed since a luma
// of 255 with neutral chroma gives 71350 >> 8 = 278.
inline std::uint32_t pixel(std::uint8_t y, std::uint8_t u, std::uint8_t v) {
    const std::int32_t c = 298 * (y - 16) + 128, d = u - 128, e = v - 128;
    const auto byte = [](std::int32_t sum) { return std::uint32_t(std::clamp(sum >> 8, 0, 255)); };
    return byte(c + 516 * d) | byte(c - 100 * d - 208 * e) << 8 | byte(c + 409 * e) << 16 | 0xff000000u;
}

}  // namespace qz::pixels
