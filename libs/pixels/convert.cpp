#include "pixels/convert.h"

#include "pixels/bands.h"
#include "pixels/kernel.h"
#include "pixels/wide.h"
#include "pixels/yuv.h"

namespace qz::pixels {
namespace {

enum class Layout { i420, nv12 };

template <Chroma chroma>
Colour block_colour(const std::uint8_t* top, const std::uint8_t* bottom) {
    const auto corner = load_pixel(top);
    if constexpr (chroma == Chroma::corner) return colour(corner);
    // Blue and red, 16 bits apart, are summed in one go.
    const auto right = load_pixel(top + 4), below = load_pixel(bottom), last = load_pixel(bottom + 4);
    const auto blue_red = [](std::uint32_t p) { return p & 0x00ff00ffu; };
    const auto green = [](std::uint32_t p) { return p >> 8 & 255u; };
    const auto br = (blue_red(corner) + blue_red(right) + blue_red(below) + blue_red(last) + 0x00020002u) >> 2;
    const auto g = (green(corner) + green(right) + green(below) + green(last) + 2) >> 2;
    return {std::int32_t(br & 255), std::int32_t(g), std::int32_t(br >> 16 & 255)};
}

// `u` and `v` are planes for I420; for NV12 `u` is the plane of pairs.
template <Layout layout, Chroma chroma>
void convert_rows(const std::uint8_t* bgra, std::size_t width, std::size_t first, std::size_t end, std::uint8_t* y,
                  std::uint8_t* u, std::uint8_t* v) {
    run_kernel([=, wide = has_avx2()] {
        for (auto row = first; row < end; row += 2) {
            const auto* top = bgra + row * width * 4;
            const auto* bottom = top + width * 4;
            auto* luma_out = y + row * width;
            for (auto x = wide ? wide_luma(top, 2 * width, luma_out) : 0; x < 2 * width; ++x)
                luma_out[x] = luma(colour(load_pixel(top + 4 * x)));
            const auto chroma_row = row / 2 * (layout == Layout::nv12 ? width : width / 2);
            auto* u_out = u + chroma_row;
            auto* v_out = layout == Layout::nv12 ? nullptr : v + chroma_row;
            const auto done = wide && chroma == Chroma::mean ? wide_chroma(top, bottom, width, u_out, v_out) : 0;
            for (auto i = done / 2; i < width / 2; ++i) {
                const auto c = block_colour<chroma>(top + 8 * i, bottom + 8 * i);
                if constexpr (layout == Layout::nv12) {
                    u_out[2 * i] = chroma_u(c);
                    u_out[2 * i + 1] = chroma_v(c);
                } else {
                    u_out[i] = chroma_u(c);
                    v_out[i] = chroma_v(c);
                }
            }
        }
    });
}

template <Layout layout>
void convert(ByteView bgra, Size size, std::span<std::uint8_t> out, Chroma chroma, Rows changed) {
    auto* y = out.data();
    auto* u = y + size.area();
    auto* v = layout == Layout::i420 ? u + size.area() / 4 : u;
    const auto rows =
        chroma == Chroma::mean ? convert_rows<layout, Chroma::mean> : convert_rows<layout, Chroma::corner>;
    run_bands(changed.in_steps(2, size.height),
              [&](auto first, auto end) { rows(bgra.data(), size.width, first, end, y, u, v); });
}

void colour_rows(const std::uint8_t* luma, const std::uint8_t* pairs, std::size_t stride, std::size_t width,
                 std::size_t first, std::size_t end, std::uint8_t* bgra) {
    run_kernel([=, wide = has_avx2()] {
        for (auto row = first; row < end; ++row) {
            const auto* y = luma + row * stride;
            const auto* uv = pairs + row / 2 * stride;
            auto* out = bgra + row * width * 4;
            for (auto x = wide ? wide_pixels(y, uv, width, out) : 0; x < width; x += 2) {
                const std::uint32_t pair[] = {pixel(y[x], uv[x], uv[x + 1]), pixel(y[x + 1], uv[x], uv[x + 1])};
                __builtin_memcpy(out + 4 * x, pair, sizeof pair);
            }
        }
    });
}

}  // namespace

void bgra_to_i420(ByteView bgra, Size size, std::span<std::uint8_t> i420, Chroma chroma, Rows rows) {
    convert<Layout::i420>(bgra, size, i420, chroma, rows);
}

void bgra_to_nv12(ByteView bgra, Size size, std::span<std::uint8_t> nv12, Chroma chroma, Rows rows) {
    convert<Layout::nv12>(bgra, size, nv12, chroma, rows);
}

Result<> nv12_to_bgra(ByteView nv12, Size size, std::span<std::uint8_t> bgra, Nv12Layout layout) {
    if (size.area() == 0 || !size.even() || bgra.size() != size.bgra_bytes()) return fail("кадр NV12 пустой");
    auto whole = Size{layout.stride, layout.rows}.yuv_bytes();
    if (layout.stride < size.width || layout.rows < size.height || whole > nv12.size()) {
        layout = {size.width, size.height};
        whole = size.yuv_bytes();
    }
    if (nv12.size() < whole) return fail("кадр NV12 короткий");
    const auto* luma = nv12.data() + (nv12.size() % whole == 0 ? nv12.size() - whole : 0);
    const auto* pairs = luma + std::size_t(layout.stride) * layout.rows;
    run_bands(size.height, [&](auto first, auto end) {
        colour_rows(luma, pairs, layout.stride, size.width, first, end, bgra.data());
    });
    return {};
}

void nv12_rows_to_bgra(ByteView nv12, Size size, std::uint32_t first, std::uint32_t end, std::span<std::uint8_t> bgra) {
    colour_rows(nv12.data(), nv12.data() + size.area(), size.width, size.width, first, end, bgra.data());
}

void i420_to_nv12(const I420Planes& planes, Size size, std::span<std::uint8_t> nv12,
                  const std::function<void(std::uint32_t row)>& changed) {
    const std::size_t width = size.width;
    run_bands(size.height, [&](std::size_t first, std::size_t end) {
        thread_local Bytes pairs;
        pairs.resize(width);
        for (auto row = first; row < end; row += 2) {
            bool any = false;
            const auto put = [&](std::size_t at, const std::uint8_t* from) {
                if (!std::memcmp(&nv12[at], from, width)) return;
                std::memcpy(&nv12[at], from, width);
                any = true;
            };
            put(row * width, planes.y + row * planes.luma_stride);
            put((row + 1) * width, planes.y + (row + 1) * planes.luma_stride);
            run_kernel([width, out = pairs.data(), u = planes.u + row / 2 * planes.chroma_stride,
                        v = planes.v + row / 2 * planes.chroma_stride] {
                for (std::size_t i = 0; i < width / 2; ++i) {
                    out[2 * i] = u[i];
                    out[2 * i + 1] = v[i];
                }
            });
            put(size.area() + row / 2 * width, pairs.data());
            if (any) changed(std::uint32_t(row));
        }
    });
}

}  // namespace qz::pixels
