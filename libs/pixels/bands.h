// Work on a picture, cut into horizontal bands that run side by side.
#pragma once
#include <cstdint>
#include <functional>

#include "pixels/size.h"

namespace qz::pixels {

// Calls `band(first, end)` for runs of rows that together are 0 to rows; each starts on an even row. Small pictures
// are one band on the calling thread, others up to four, with the help of threads that all callers share.
// Returns when all are done; what a band throws is thrown here then.
void run_bands(std::uint32_t rows, const std::function<void(std::uint32_t first, std::uint32_t end)>& band);
void run_bands(Rows rows, const std::function<void(std::uint32_t first, std::uint32_t end)>& band);

// Rows in a band on a PC with so many processors.
std::uint32_t band_rows(std::uint32_t rows, std::uint32_t processors);

}  // namespace qz::pixels
