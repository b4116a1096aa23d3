// The size of a picture in pixels.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace qz {

struct Size {
    std::uint32_t width = 0, height = 0;

    bool operator==(const Size&) const = default;
    bool even() const { return width % 2 == 0 && height % 2 == 0; }
    std::size_t area() const { return std::size_t(width) * height; }
    std::size_t bgra_bytes() const { return area() * 4; }
    std::size_t yuv_bytes() const { return area() * 3 / 2; }  // I420 and NV12 of an even size
};

// Rows of a picture from `first` up to `end`, which may lie below the picture.
struct Rows {
    std::uint32_t first = 0, end = 0;

    bool empty() const { return first >= end; }
    Rows with(Rows other) const {  // and all between them
        if (empty() || other.empty()) return empty() ? other : *this;
        return {std::min(first, other.first), std::max(end, other.end)};
    }
    // Those of a picture of this height, and what is needed to make it whole steps.
    Rows in_steps(std::uint32_t step, std::uint32_t height) const {
        const auto last = std::min(end, height);
        return {first / step * step, std::min((last + step - 1) / step * step, height)};
    }
};
inline constexpr Rows all_rows{0, ~0u};

}  // namespace qz
