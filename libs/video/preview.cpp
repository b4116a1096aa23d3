#include "video/preview.h"

#include <algorithm>

#include "video/bits.h"

namespace qz::picture {
namespace {

constexpr std::uint8_t head[] = {0, 0, 0, 1, 0x68, 0x53, 0x8f, 0x20,  // picture parameters 1: no CABAC
                                 0, 0, 0, 1, 0x01};                   // a slice that nothing refers to
constexpr std::uint32_t plain_samples = 30;                           // macroblock type in a P slice

}  // namespace

void write_preview(ByteView i420, Size size, const std::vector<std::uint32_t>& blocks, std::uint32_t number,
                   std::uint32_t order, const SliceFields& fields, Bytes& output) {
    output.clear();
    append(output, head);
    BitWriter out(output);
    out.number(0);  // first macroblock
    out.number(0);  // P
    out.number(1);  // own parameters
    const auto put = [&](int bits, std::uint32_t value) { out.put(bits, value & ((1u << bits) - 1)); };
    put(fields.frame_number_bits, number + 1);
    put(fields.order_bits, order);  // of display
    out.put(2, 0);                  // references as usual
    out.number(0);                  // quantiser as usual
    out.number(1);                  // no deblocking

    const auto across = (size.width + 15) / 16, all = across * ((size.height + 15) / 16);
    std::uint32_t next = 0;
    for (const auto block : blocks) {
        out.number(block - next);  // skipped: as on the last picture
        out.number(plain_samples);
        out.align();
        next = block + 1;
        const auto copy = [&](std::size_t plane, std::uint32_t width, std::uint32_t height, std::uint32_t side) {
            const auto left = block % across * side, top = block / across * side;
            for (auto y = top; y < top + side; ++y)
                for (auto x = left; x < left + side; ++x)
                    out.byte(i420[plane + std::size_t(std::min(y, height - 1)) * width + std::min(x, width - 1)]);
        };
        copy(0, size.width, size.height, 16);
        copy(size.area(), size.width / 2, size.height / 2, 8);
        copy(size.area() * 5 / 4, size.width / 2, size.height / 2, 8);
    }
    if (next < all) out.number(all - next);
    out.put(1, 1);
    out.align();
}

bool is_preview(ByteView access_unit) { return as_text(access_unit).starts_with(as_text(head)); }

bool read_preview(ByteView access_unit, Size size, const SliceFields& fields,
                  const std::function<void(std::uint32_t block, ByteView samples)>& show) {
    BitReader in(access_unit.subspan(std::size(head)));
    in.number(), in.number(), in.number();  // as they are written above
    in.take(fields.frame_number_bits + fields.order_bits + 2);
    in.number(), in.number();

    const auto all = (size.width + 15) / 16 * ((size.height + 15) / 16);
    for (std::uint32_t next = 0; next < all; ++next) {
        const auto skipped = in.number();
        if (skipped > all - next) return false;
        next += skipped;
        if (next == all) break;
        const bool plain = in.number() == plain_samples;
        const auto samples = in.bytes(preview_samples);
        if (!plain || samples.empty()) return false;
        show(next, samples);
    }
    return true;
}

}  // namespace qz::picture
