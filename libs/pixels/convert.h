// Colours: BGRA pictures to the 4:2:0 layouts of H.264 and back, in the integer formulas of BT.601, limited range.
//
// BGRA rows are packed; alpha is ignored and written as 255. I420 is the planes Y, U and V one after another,
// NV12 the plane Y and one of U, V pairs. Sizes are even. Large pictures are converted on several threads.
#pragma once
#include <functional>
#include <span>

#include "base/bytes.h"
#include "base/result.h"
#include "pixels/size.h"

namespace qz::pixels {

// What a chroma sample stands for: the mean of its four pixels, or the upper left one alone (full-chroma video
// sends the other three in its second stream).
enum class Chroma { mean, corner };

// The caller has checked the sizes: `bgra` holds size.bgra_bytes(), the output size.yuv_bytes(). Only `rows` are
// written.
void bgra_to_i420(ByteView bgra, Size size, std::span<std::uint8_t> i420, Chroma chroma = Chroma::mean,
                  Rows rows = all_rows);
void bgra_to_nv12(ByteView bgra, Size size, std::span<std::uint8_t> nv12, Chroma chroma = Chroma::mean,
                  Rows rows = all_rows);

// How a decoder laid out its NV12: bytes in a row, and rows of luma.
struct Nv12Layout {
    std::uint32_t stride = 0, rows = 0;
};

// A layout that doesn't fit the picture or the buffer means the tight one. Of several pictures in the buffer the
// last one is taken. Fails, with `bgra` untouched, when there is no whole picture or `bgra` has another size.
Result<> nv12_to_bgra(ByteView nv12, Size size, std::span<std::uint8_t> bgra, Nv12Layout layout = {});

// Some rows of a tight picture; both are even.
void nv12_rows_to_bgra(ByteView nv12, Size size, std::uint32_t first, std::uint32_t end, std::span<std::uint8_t> bgra);

// Planes that lie apart, with rows longer than the picture's, as a software decoder leaves them.
struct I420Planes {
    const std::uint8_t *y = nullptr, *u = nullptr, *v = nullptr;
    std::size_t luma_stride = 0, chroma_stride = 0;
};
// Over an earlier picture. `changed` is told the first of each two rows that differ from it, on several threads.
void i420_to_nv12(
    const I420Planes& planes, Size size, std::span<std::uint8_t> nv12,
    const std::function<void(std::uint32_t row)>& changed = [](auto) {});

}  // namespace qz::pixels
