// Device-independent bitmaps (DIB), the form in which images travel between clipboards: a header, masks or a colour
// table where it needs them, and the pixels.
#pragma once
#include <cstdint>
#include <optional>

#include "base/bytes.h"

namespace qz::clip {

inline constexpr std::size_t min_dib = 40, max_dib = 16'777'216;

struct DibLayout {
    std::uint32_t header;         // bytes
    std::uint32_t width, height;  // pixels
    bool top_down;                // the top row comes first
    std::uint16_t bits;           // of a pixel
    std::uint32_t compression;
    std::size_t pixels;  // where they begin
    std::size_t stride;  // bytes of a row
};
// Nothing for what isn't a whole, uncompressed bitmap.
std::optional<DibLayout> parse_dib(ByteView dib);

// Nothing for bitmaps with a colour table or 16 bits.
std::optional<Bytes> dib_to_png(ByteView dib);
// Nothing when the bitmap would be larger than max_dib.
std::optional<Bytes> png_to_dib(ByteView png);

}  // namespace qz::clip
