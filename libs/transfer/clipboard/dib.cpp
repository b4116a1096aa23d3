#include "transfer/clipboard/dib.h"

#include <png.h>

#include <algorithm>
#include <bit>
#include <memory>

namespace qz::clip {
namespace {

// The header's fields, by where they stand in it. The masks lie in the larger headers or behind the smallest one.
enum Field : std::size_t {
    header_size = 0,
    width = 4,
    height = 8,
    planes = 12,
    bit_count = 14,
    compression = 16,
    image_size = 20,
    colours_used = 32,
    masks = 40,
};
enum Compression : std::uint32_t { rgb = 0, bit_fields = 3, alpha_bit_fields = 6 };
constexpr std::uint32_t small_header = 40, v4_header = 108, v5_header = 124;

// One colour of a pixel.
struct Channel {
    std::uint32_t mask;

    std::uint32_t most() const { return mask ? mask >> std::countr_zero(mask) : 0; }
    bool usable() const { return std::has_single_bit(most() + 1) && most() <= 0xffff; }  // bits without a gap
    std::uint8_t of(std::uint32_t pixel) const {
        return (((pixel & mask) >> std::countr_zero(mask)) * 255 + most() / 2) / most();
    }
};

struct Channels {
    Channel red{0x00ff0000}, green{0x0000ff00}, blue{0x000000ff}, alpha{0xff000000};

    bool usable() const {
        return red.mask && green.mask && blue.mask && red.usable() && green.usable() && blue.usable() &&
               alpha.usable() && !(red.mask & green.mask) && !((red.mask | green.mask) & blue.mask) &&
               !((red.mask | green.mask | blue.mask) & alpha.mask);
    }
};

}  // namespace

std::optional<DibLayout> parse_dib(ByteView dib) {
    if (dib.size() < min_dib || dib.size() > max_dib) return {};
    const auto number = [&](Field field) { return load_le<std::uint32_t>(dib.data() + field); };
    const auto half = [&](Field field) { return load_le<std::uint16_t>(dib.data() + field); };

    const auto header = number(header_size);
    if ((header != small_header && header != v4_header && header != v5_header) || header > dib.size()) return {};
    const auto columns = std::int32_t(number(width)), rows = std::int32_t(number(height));
    if (columns <= 0 || rows == 0 || rows == INT32_MIN || half(planes) != 1) return {};
    const std::uint16_t bits = half(bit_count);
    constexpr std::uint16_t depths[] = {1, 4, 8, 16, 24, 32};
    if (std::ranges::find(depths, bits) == std::end(depths)) return {};
    const auto form = number(compression);
    const bool masked = form == bit_fields || form == alpha_bit_fields;
    if (form != rgb && !(masked && (bits == 16 || bits == 32))) return {};

    const std::uint64_t stride = (std::uint64_t(bits) * columns + 31) / 32 * 4, size = stride * std::abs(rows);
    if (size > max_dib || (number(image_size) && number(image_size) < size)) return {};
    std::uint64_t colours = number(colours_used);
    if (bits <= 8) {
        if (colours > 1u << bits) return {};
        if (!colours) colours = 1u << bits;
    }
    const std::uint64_t mask_bytes = header != small_header ? 0 : form == bit_fields ? 12 : masked ? 16 : 0;
    const auto pixels = header + mask_bytes + 4 * colours;
    if (pixels + size > dib.size()) return {};
    return DibLayout{.header = header,
                     .width = std::uint32_t(columns),
                     .height = std::uint32_t(std::abs(rows)),
                     .top_down = rows < 0,
                     .bits = bits,
                     .compression = form,
                     .pixels = std::size_t(pixels),
                     .stride = std::size_t(stride)};
}

std::optional<Bytes> dib_to_png(ByteView dib) {
    const auto layout = parse_dib(dib);
    if (!layout || layout->bits < 24) return {};
    Channels channels;
    if (layout->compression != rgb) {
        const auto mask = [&](int index) { return Channel{load_le<std::uint32_t>(dib.data() + masks + 4 * index)}; };
        const bool has_alpha = layout->header >= v4_header || layout->compression == alpha_bit_fields;
        channels = {mask(0), mask(1), mask(2), has_alpha ? mask(3) : Channel{0}};
    }
    if (!channels.usable()) return {};

    Bytes rgba(std::size_t(layout->width) * layout->height * 4);
    bool transparent = layout->bits == 32 && layout->compression == rgb;  // as far as seen
    auto* to = rgba.data();
    for (std::uint32_t row = 0; row < layout->height; ++row) {
        const auto* from =
            dib.data() + layout->pixels + layout->stride * (layout->top_down ? row : layout->height - 1 - row);
        for (std::uint32_t x = 0; x < layout->width; ++x, from += layout->bits / 8, to += 4) {
            if (layout->bits == 24) {
                to[0] = from[2], to[1] = from[1], to[2] = from[0], to[3] = 255;
                continue;
            }
            const auto pixel = load_le<std::uint32_t>(from);
            to[0] = channels.red.of(pixel), to[1] = channels.green.of(pixel), to[2] = channels.blue.of(pixel);
            to[3] = channels.alpha.mask ? channels.alpha.of(pixel) : 255;
            transparent = transparent && to[3] == 0;
        }
    }
    // Many programs leave the fourth byte empty and mean an ordinary picture.
    if (transparent)
        for (std::size_t i = 3; i < rgba.size(); i += 4) rgba[i] = 255;

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = layout->width;
    image.height = layout->height;
    image.format = PNG_FORMAT_RGBA;
    image.flags = PNG_IMAGE_FLAG_FAST;  // somebody waits to paste it
    Bytes png(PNG_IMAGE_PNG_SIZE_MAX(image));
    png_alloc_size_t size = png.size();
    if (!png_image_write_to_memory(&image, png.data(), &size, 0, rgba.data(), 0, nullptr)) return {};
    png.resize(size);
    return png;
}

std::optional<Bytes> png_to_dib(ByteView png) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, png.data(), png.size())) return {};
    const std::unique_ptr<png_image, void (*)(png_image*)> end(&image, png_image_free);
    const auto size = std::uint64_t(image.width) * image.height * 4;
    if (size > max_dib - small_header) return {};

    Bytes dib(small_header + size);
    const auto put = [&](Field field, std::uint32_t value) { store_le(dib.data() + field, value); };
    put(header_size, small_header);
    put(width, image.width);
    put(height, image.height);
    put(planes, 1 | 32 << 16);  // and the bits of a pixel
    put(image_size, size);
    image.format = PNG_FORMAT_BGRA;
    // From the bottom row up.
    if (!png_image_finish_read(&image, nullptr, dib.data() + small_header, -std::int32_t(image.width * 4), nullptr))
        return {};
    return dib;
}

}  // namespace qz::clip
