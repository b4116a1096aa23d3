// The formulas of yuv.h for 32 pixels of a row at a time, twice as fast as what the compiler makes of them. Only for
// processors with AVX2. Each function returns how many pixels it has done; those that are left are the caller's.
#pragma once
#include <cstddef>
#include <cstdint>

namespace qz::pixels {

std::size_t wide_luma(const std::uint8_t* bgra, std::size_t width, std::uint8_t* y);
// Of the mean of two by two pixels. Without `v`, `u` takes pairs.
std::size_t wide_chroma(const std::uint8_t* top, const std::uint8_t* bottom, std::size_t width, std::uint8_t* u,
                        std::uint8_t* v);
std::size_t wide_pixels(const std::uint8_t* y, const std::uint8_t* pairs, std::size_t width, std::uint8_t* bgra);

}  // namespace qz::pixels
