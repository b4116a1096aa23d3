// Images from other clipboards.
#include <cstdlib>

#include "transfer/clipboard/dib.h"

using namespace qz;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ByteView input(data, size);
    if (const auto png = clip::dib_to_png(input); png && !clip::png_to_dib(*png)) std::abort();
    if (const auto dib = clip::png_to_dib(input); dib && !clip::dib_to_png(*dib)) std::abort();
    return 0;
}
