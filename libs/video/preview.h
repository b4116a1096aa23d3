// A small change as a picture of its own, written at once without the encoder. It is exact, and nothing refers to it.
#pragma once
#include <vector>

#include "base/bytes.h"
#include "pixels/size.h"
#include "video/h264.h"

namespace qz::picture {

inline constexpr std::size_t preview_block_bytes = 387;

// `blocks` are those that changed (changes.h) since the encoder's last picture. `number` counts its pictures since the
// key frame, which is 0; `order` is the place in the order of display.
void write_preview(ByteView i420, Size size, const std::vector<std::uint32_t>& blocks, std::uint32_t number,
                   std::uint32_t order, const SliceFields& fields, Bytes& output);

}  // namespace qz::picture
