// A small change as a picture of its own, written at once without the encoder. It is exact, and nothing refers to it.
#pragma once
#include <functional>
#include <vector>

#include "base/bytes.h"
#include "pixels/size.h"
#include "video/h264.h"

namespace qz::picture {

inline constexpr std::size_t preview_samples = 384;  // of a block: 16 x 16 of Y, 8 x 8 of U and as many of V
inline constexpr std::size_t preview_block_bytes = preview_samples + 3;

// `blocks` are those that changed (changes.h) since the encoder's last picture. `number` counts its pictures since the
// key frame, which is 0; `order` is the place in the order of display.
void write_preview(ByteView i420, Size size, const std::vector<std::uint32_t>& blocks, std::uint32_t number,
                   std::uint32_t order, const SliceFields& fields, Bytes& output);

// The other end needs no decoder for it either.
bool is_preview(ByteView access_unit);
// Tells what it shows in place of the decoder's last picture. False when it is broken.
bool read_preview(ByteView access_unit, Size size, const SliceFields& fields,
                  const std::function<void(std::uint32_t block, ByteView samples)>& show);

}  // namespace qz::picture
