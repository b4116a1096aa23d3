#include "pixels/avc444.h"

#include "pixels/bands.h"
#include "pixels/kernel.h"
#include "pixels/yuv.h"

namespace qz::pixels {

void bgra_to_aux(ByteView bgra, Size size, std::span<std::uint8_t> i420) {
    const std::size_t width = size.width, area = size.area();
    const auto* source = bgra.data();
    auto* out = i420.data();
    run_bands(size.height, [=](std::size_t first, std::size_t end) {
        run_kernel([=] {
            for (auto row = first; row < end; row += 2) {
                const auto* even = source + row * width * 4;
                const auto* odd = even + width * 4;
                auto* odd_u = out + row / 2 * width;
                auto* odd_v = odd_u + area / 2;
                for (std::size_t x = 0; x < width; ++x) {
                    const auto c = colour(load_pixel(odd + 4 * x));
                    odd_u[x] = chroma_u(c);
                    odd_v[x] = chroma_v(c);
                }
                auto* u = out + area + row / 2 * (width / 2);
                auto* v = u + area / 4;
                for (std::size_t i = 0; i < width / 2; ++i) {
                    const auto c = colour(load_pixel(even + 8 * i + 4));
                    u[i] = chroma_u(c);
                    v[i] = chroma_v(c);
                }
            }
        });
    });
}

bool compose_avc444(ByteView main, ByteView auxiliary, Size size, std::span<std::uint8_t> bgra) {
    if (size.area() == 0 || !size.even() || main.size() != size.yuv_bytes() || auxiliary.size() != size.yuv_bytes() ||
        bgra.size() != size.bgra_bytes())
        return false;
    const std::size_t width = size.width, area = size.area();
    const auto* luma = main.data();
    const auto* extra = auxiliary.data();
    auto* out = bgra.data();
    run_bands(size.height, [=](std::size_t first, std::size_t end) {
        run_kernel([=] {
            for (auto row = first; row < end; row += 2) {
                const auto* y = luma + row * width;
                const auto* left = luma + area + row / 2 * width;
                const auto* right = extra + area + row / 2 * width;
                auto* even = out + row * width * 4;
                for (std::size_t x = 0; x < width; x += 2) {
                    const std::uint32_t pair[] = {pixel(y[x], left[x], left[x + 1]),
                                                  pixel(y[x + 1], right[x], right[x + 1])};
                    __builtin_memcpy(even + 4 * x, pair, sizeof pair);
                }
                const auto* odd_y = y + width;
                const auto* u = extra + row / 2 * width;
                const auto* v = u + area / 2;
                auto* odd = even + width * 4;
                for (std::size_t x = 0; x < width; ++x) {
                    const auto one = pixel(odd_y[x], u[x], v[x]);
                    __builtin_memcpy(odd + 4 * x, &one, sizeof one);
                }
            }
        });
    });
    return true;
}

}  // namespace qz::pixels
