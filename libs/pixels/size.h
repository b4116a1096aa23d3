// The size of a picture in pixels.
#pragma once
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

}  // namespace qz
