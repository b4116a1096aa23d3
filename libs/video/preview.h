// A small change as a picture of its own, written at once without the encoder. It is exact, and nothing refers to it.
#pragma once
#include <vector>

#include "base/bytes.h"
#include "pixels/size.h"
#include "video/h264.h"

namespace qz::picture {

inline constexpr std::size_t preview_block_bytes = 387;

// `blocks` are those that changed (changes.h). `number` counts the encoder's pictures since its last key frame, which
// is 0; one preview may follow each of them.
void write_preview(ByteView i420, Size size, const std::vector<std::uint32_t>& blocks, std::uint32_t number,
                   const SliceFields& fields, Bytes& output);

}  // namespace qz::picture
