#include "video/preview.h"

#include <algorithm>
#include <bit>

namespace qz::picture {
namespace {

class BitWriter {
public:
    explicit BitWriter(Bytes& output) : output_(output) {}

    void put(int bits, std::uint32_t value) {
        held_ = held_ << bits | value;
        for (count_ += bits; count_ >= 8;) byte(std::uint8_t(held_ >> (count_ -= 8)));
    }
    void number(std::uint32_t value) {  // Exp-Golomb
        const int bits = std::bit_width(value + 1);
        put(bits - 1, 0);
        put(bits, value + 1);
    }
    void align() {
        if (count_) put(8 - count_, 0);
    }
    void byte(std::uint8_t value) { put_byte(output_, zeros_, value); }  // only when aligned

private:
    Bytes& output_;
    std::uint64_t held_ = 0;
    int count_ = 0, zeros_ = 0;
};

constexpr std::uint8_t own_parameters[] = {0, 0, 0, 1, 0x68, 0x53, 0x8f, 0x20};  // picture parameters 1: no CABAC
constexpr std::uint8_t slice[] = {0, 0, 0, 1, 0x01};                             // that nothing refers to
constexpr std::uint32_t plain_samples = 30;                                      // macroblock type in a P slice

}  // namespace

void write_preview(ByteView i420, Size size, const std::vector<std::uint32_t>& blocks, std::uint32_t number,
                   std::uint32_t order, const SliceFields& fields, Bytes& output) {
    output.clear();
    append(output, own_parameters);
    append(output, slice);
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

}  // namespace qz::picture
