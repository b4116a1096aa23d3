// Shrinking a BGRA picture: each output pixel is the mean of the source area that it covers.
#pragma once
#include <span>

#include "base/bytes.h"
#include "pixels/size.h"

namespace qz::pixels {

// The largest even size within `largest` that keeps the shape of `source`.
Size fitted(Size source, Size largest);

// False, with nothing written, when a size doesn't fit its buffer or the output would be larger in any direction.
bool bgra_downscale_into(ByteView source, Size from, Size to, std::span<std::uint8_t> output);

}  // namespace qz::pixels
