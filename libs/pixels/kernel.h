// Loops over pixels, compiled twice from one text: for every processor of the family, and for those with AVX2.
// The compiler vectorises both; being the same integer formulas, they give the same bytes. It does not vectorise loops
// with the checked std::memcpy of a build with _FORTIFY_SOURCE, so these call __builtin_memcpy.
#pragma once
#include <cstdint>
#include <cstring>

namespace qz::pixels {

template <class Loop>
[[gnu::target("avx2"), gnu::flatten]] void run_wide(const Loop& given) {
    const Loop loop = given;  // out of reach of what the loop writes
    loop();
}

inline bool has_avx2() {
    static const bool has = __builtin_cpu_supports("avx2");
    return has;
}

template <class Loop>
void run_kernel(const Loop& loop) {
    if (has_avx2())
        run_wide(loop);
    else
        loop();
}

// One BGRA pixel as a number: blue in the lowest byte.
inline std::uint32_t load_pixel(const std::uint8_t* from) {
    std::uint32_t pixel;
    __builtin_memcpy(&pixel, from, sizeof pixel);
    return pixel;
}

}  // namespace qz::pixels
