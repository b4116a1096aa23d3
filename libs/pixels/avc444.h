// Full-chroma pictures as two of 4:2:0: the main one has the chroma of each block's upper left pixel
// (Chroma::corner), the auxiliary one that of the other three pixels, in luma and chroma planes alike.
#pragma once
#include <span>

#include "base/bytes.h"
#include "pixels/size.h"

namespace qz::pixels {

// The auxiliary picture, as I420. Sizes as for bgra_to_i420.
//   luma    upper half: U of the odd rows; lower half: V of the odd rows
//   chroma  U and V of the odd pixels of the even rows
void bgra_to_aux(ByteView bgra, Size size, std::span<std::uint8_t> i420);

// Both decoded pictures, as NV12, back to one picture with the chroma of every pixel. False when a size doesn't fit.
bool compose_avc444(ByteView main, ByteView auxiliary, Size size, std::span<std::uint8_t> bgra);

}  // namespace qz::pixels
