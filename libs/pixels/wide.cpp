/*
 * Converts 32 pixels of a row at a time with AVX2 and gives the same bytes as the formulas for one
 * pixel. in_steps walks along the row, and each step loads, computes mostly in 16 bits and stores,
 * with no need for aligned pointers. AVX2 packs and unpacks within each 128-bit half, so values
 * come out of order on the way and are put back in order before they are stored.
 */
#include "pixels/wide.h"

#include <immintrin.h>

#pragma clang attribute push(__attribute__((target("avx2"))), apply_to = function)

namespace qz::pixels {
namespace {

using Wide = __m256i;

Wide load(const std::uint8_t* from) { return _mm256_loadu_si256(reinterpret_cast<const Wide*>(from)); }
void store(std::uint8_t* to, Wide bytes) { _mm256_storeu_si256(reinterpret_cast<Wide*>(to), bytes); }
void store(std::uint8_t* to, __m128i bytes) { _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes); }

Wide each(int number) { return _mm256_set1_epi16(short(number)); }
Wide times(Wide numbers, int factor) { return _mm256_mullo_epi16(numbers, each(factor)); }
Wide plus(Wide a, Wide b) { return _mm256_add_epi16(a, b); }
Wide minus(Wide a, Wide b) { return _mm256_sub_epi16(a, b); }

// Weights for blue, green and red.
Wide weights(int b, int g, int r) { return _mm256_setr_epi16(b, g, r, 0, b, g, r, 0, b, g, r, 0, b, g, r, 0); }

Wide luma_of(const std::uint8_t* bgra) {
    // Colours count from -128, so that the sums fit.
    constexpr int below = 128 * (25 + 129 + 66);
    const auto sums = [&](int eight) {
        // Flipping the top bit turns 0..255 into -128..127. Unshifted, blue and green alone could
        // reach 255 * 154 = 39270, and the multiplication would saturate at 32767.
        const auto colours = _mm256_xor_si256(load(bgra + 32 * eight), _mm256_set1_epi8(-128));
        return _mm256_madd_epi16(_mm256_maddubs_epi16(_mm256_set1_epi32(66 << 16 | 129 << 8 | 25), colours), each(1));
    };
    const auto sixteen = [&](int first) {
        // Adds back what the shift to -128 took away, together with the rounding. The sum can pass
        // 32767, so the shift must be the unsigned one: white gives 27940 + 28288 = 56228, then
        // 219, and 235 after the final 16.
        return _mm256_srli_epi16(plus(_mm256_packs_epi32(sums(first), sums(first + 1)), each(below + 128)), 8);
    };
    const auto bytes = _mm256_packus_epi16(sixteen(0), sixteen(2));
    // After two packs the groups of four pixels lie as 0, 8, 16, 24 in the low half and 4, 12, 20,
    // 28 in the high one; this interleaves them again.
    const auto in_order = _mm256_permutevar8x32_epi32(bytes, _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7));
    return _mm256_add_epi8(in_order, _mm256_set1_epi8(16));
}

struct Chroma16 {
    __m128i u, v;
};
// Takes 32 pixels from each of two rows and gives 16 values of U and of V, one for each block of
// two by two.
Chroma16 chroma_of(const std::uint8_t* top, const std::uint8_t* bottom) {
    const auto two_sums = [](const std::uint8_t* row) {
        // Puts the same colour of two neighbouring pixels side by side, so that multiplying by 1
        // and adding pairs gives their sum, at most 510.
        const auto neighbours = _mm_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15);
        return _mm256_maddubs_epi16(_mm256_shuffle_epi8(load(row), _mm256_broadcastsi128_si256(neighbours)),
                                    _mm256_set1_epi8(1));
    };
    const auto four = [&](int at) {
        const auto sum = plus(two_sums(top + 32 * at), two_sums(bottom + 32 * at));
        const auto mean = _mm256_srli_epi16(plus(sum, each(2)), 2);
        return _mm256_hadd_epi32(_mm256_madd_epi16(mean, weights(112, -74, -38)),
                                 _mm256_madd_epi16(mean, weights(-18, -94, 112)));
    };
    const auto eight = [&](int first) {
        // The largest sum is 112 * 255 = 28560, which with the rounding still fits into a signed
        // 16-bit number.
        const auto sums = _mm256_packs_epi32(four(first), four(first + 1));
        return plus(_mm256_srai_epi16(plus(sums, each(128)), 8), each(128));
    };
    // In either half now two of U, two of V, and so on.
    const auto apart = _mm_setr_epi8(0, 1, 4, 5, 8, 9, 12, 13, 2, 3, 6, 7, 10, 11, 14, 15);
    const auto all = _mm256_shuffle_epi8(_mm256_packus_epi16(eight(0), eight(2)), _mm256_broadcastsi128_si256(apart));
    const auto low = _mm256_castsi256_si128(all), high = _mm256_extracti128_si256(all, 1);
    // The low half holds the blocks 0, 1, 4, 5 and so on, the high half 2, 3, 6, 7; taking two
    // bytes from each in turn restores the order.
    return {_mm_unpacklo_epi16(low, high), _mm_unpackhi_epi16(low, high)};
}

// What is over 256 in a factor is added whole, so that the rest fits into 16 bits: 298 = 256 + 42.
void pixels_of(const std::uint8_t* y, const std::uint8_t* uv, std::uint8_t* bgra) {
    // Each 16-bit lane holds one pair of U and V and the two lumas that share it, the even pixel
    // in its low byte and the odd one in its high byte.
    const auto low = each(255), lumas = load(y), pairs = load(uv);
    const auto u = minus(_mm256_and_si256(pairs, low), each(128)), v = minus(_mm256_srli_epi16(pairs, 8), each(128));
    // 516 is 2 * 256 + 4, 409 is 256 + 153, and -208 is -256 + 48. With V at 240, 112 * 409 =
    // 45808 would overflow, but 112 * 153 = 17136 fits.
    const auto blue = plus(times(u, 4), each(128)), red = plus(times(v, 153), each(128));
    const auto green = plus(minus(times(v, 48), times(u, 100)), each(128));
    struct Eight {
        Wide first, last;  // four in either half
    };
    const auto colours = [&](Wide luma) -> Eight {
        const auto whole = minus(luma, each(16)), rest = times(whole, 42);
        const auto sum = [&](Wide whole, Wide part) { return plus(whole, _mm256_srai_epi16(plus(rest, part), 8)); };
        const auto b = sum(plus(whole, times(u, 2)), blue), g = sum(minus(whole, v), green),
                   r = sum(plus(whole, v), red);
        // Packing with unsigned saturation does the clamping to 0..255, and the mask of 255 serves
        // as alpha.
        const auto br = _mm256_packus_epi16(b, r), ga = _mm256_packus_epi16(g, low);
        const auto bg = _mm256_unpacklo_epi8(br, ga), ra = _mm256_unpackhi_epi8(br, ga);
        return {_mm256_unpacklo_epi16(bg, ra), _mm256_unpackhi_epi16(bg, ra)};
    };
    const auto even = colours(_mm256_and_si256(lumas, low)), odd = colours(_mm256_srli_epi16(lumas, 8));
    const auto put = [&](Wide even, Wide odd, std::uint8_t* to) {
        const auto first = _mm256_unpacklo_epi32(even, odd), last = _mm256_unpackhi_epi32(even, odd);
        // The low halves hold pixels 0 to 7 and the high halves 16 to 23, hence the 64 bytes
        // between the two stores; the second call of put fills the gaps.
        store(to, _mm256_permute2x128_si256(first, last, 0x20));
        store(to + 64, _mm256_permute2x128_si256(first, last, 0x31));
    };
    put(even.first, odd.first, bgra);
    put(even.last, odd.last, bgra + 32);
}

// Calls the step only where 32 whole pixels remain, so nothing past the width is read or written.
// A width of 70 gives steps at 0 and 32 and returns 64.
template <class Step>
std::size_t in_steps(std::size_t width, const Step& step) {
    std::size_t x = 0;
    for (; x + 32 <= width; x += 32) step(x);
    return x;
}

}  // namespace

std::size_t wide_luma(const std::uint8_t* bgra, std::size_t width, std::uint8_t* y) {
    return in_steps(width, [=](std::size_t x) { store(y + x, luma_of(bgra + 4 * x)); });
}

std::size_t wide_chroma(const std::uint8_t* top, const std::uint8_t* bottom, std::size_t width, std::uint8_t* u,
                        std::uint8_t* v) {
    return in_steps(width, [=](std::size_t x) {
        const auto chroma = chroma_of(top + 4 * x, bottom + 4 * x);
        // With `v`, each plane takes 16 bytes for a step, at half the column. Without it, U and V
        // are interleaved into 32 bytes at the column itself.
        store(v ? u + x / 2 : u + x, v ? chroma.u : _mm_unpacklo_epi8(chroma.u, chroma.v));
        store(v ? v + x / 2 : u + x + 16, v ? chroma.v : _mm_unpackhi_epi8(chroma.u, chroma.v));
    });
}

std::size_t wide_pixels(const std::uint8_t* y, const std::uint8_t* pairs, std::size_t width, std::uint8_t* bgra) {
    return in_steps(width, [=](std::size_t x) { pixels_of(y + x, pairs + x, bgra + 4 * x); });
}

}  // namespace qz::pixels

#pragma clang attribute pop
