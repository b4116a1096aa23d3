// A film: soft shapes that drift, over the whole picture.
#pragma once
#include "base/bytes.h"
#include "pixels/size.h"

namespace qz::bench {

inline Bytes film(Size size, int at) {
    Bytes bgra(size.bgra_bytes());
    auto* out = bgra.data();
    for (std::uint32_t y = 0; y < size.height; ++y)
        for (std::uint32_t x = 0; x < size.width; ++x, out += 4) {
            const auto u = (x + 3 * at) / 2, v = (y + at) / 2;
            out[0] = std::uint8_t((u * v) >> 9);
            out[1] = std::uint8_t((u ^ v) >> 1);
            out[2] = std::uint8_t(u + v);
        }
    return bgra;
}

}  // namespace qz::bench
