// The bits that a unit of H.264 is made of.
#pragma once
#include <bit>
#include <cstdint>

#include "base/bytes.h"

namespace qz::picture {

// A byte within a unit. What would look like a start code is broken up; `zeros` counts those just before.
inline void put_byte(Bytes& output, int& zeros, std::uint8_t value) {
    if (zeros == 2 && value < 4) {
        output.push_back(3);
        zeros = 0;
    }
    output.push_back(value);
    zeros = value ? 0 : zeros + 1;
}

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

// Behind the end there are zeros.
class BitReader {
public:
    explicit BitReader(ByteView unit) {
        bytes_.reserve(unit.size());
        for (const auto byte : unit) {
            const bool inserted = zeros_ >= 2 && byte == 3;  // against what would look like a start code
            zeros_ = byte ? 0 : zeros_ + 1;
            if (!inserted) bytes_.push_back(byte);
        }
    }
    std::uint32_t take(int bits) {
        std::uint32_t value = 0;
        for (; bits > 0; --bits, ++at_)
            value = value << 1 | (at_ / 8 < bytes_.size() && bytes_[at_ / 8] >> (7 - at_ % 8) & 1);
        return value;
    }
    std::size_t at() const { return at_; }
    std::uint32_t number() {  // Exp-Golomb
        int bits = 0;
        while (bits < 32 && at_ / 8 < bytes_.size() && !take(1)) ++bits;
        return bits < 32 ? (1u << bits) - 1 + take(bits) : 0;
    }
    // So many whole bytes from the next full one on; none when there are fewer.
    ByteView bytes(std::size_t count) {
        const auto begin = (at_ + 7) / 8;
        if (begin + count > bytes_.size()) return {};
        at_ = (begin + count) * 8;
        return ByteView(bytes_).subspan(begin, count);
    }

private:
    Bytes bytes_;
    std::size_t at_ = 0;
    int zeros_ = 0;
};

}  // namespace qz::picture
