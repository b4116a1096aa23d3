#include "video/h264.h"

#include <algorithm>

#include "video/bits.h"

namespace qz::picture {
namespace {

enum Unit { first_slice = 1, idr_slice = 5, sps = 7, pps = 8 };
constexpr int high_profile = 100;

int unit_type(std::uint8_t header) { return header & 0x1f; }

// Where the first start code from `at` on ends, which is where its unit begins; the size when there is none.
std::size_t next_unit(ByteView bytes, std::size_t at) {
    for (at += 2; at < bytes.size(); ++at) {
        const auto* one = static_cast<const std::uint8_t*>(std::memchr(&bytes[at], 1, bytes.size() - at));
        if (!one) break;
        at = std::size_t(one - bytes.data());
        if (bytes[at - 1] == 0 && bytes[at - 2] == 0) return at + 1;
    }
    return bytes.size() + 1;
}

bool length_prefixed_keyframe(ByteView bytes) {
    while (bytes.size() >= 5) {
        const std::size_t length = std::size_t(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
        if (length == 0 || length > bytes.size() - 4) return false;
        if (unit_type(bytes[4]) == idr_slice) return true;
        bytes = bytes.subspan(4 + length);
    }
    return false;
}

}  // namespace

bool h264_keyframe(ByteView access_unit) {
    auto unit = next_unit(access_unit, 0);
    if (unit > access_unit.size()) return length_prefixed_keyframe(access_unit);
    for (; unit < access_unit.size(); unit = next_unit(access_unit, unit))
        if (unit_type(access_unit[unit]) == idr_slice) return true;
    return false;
}

Result<AccessUnit> inspect_annex_b(ByteView access_unit) {
    AccessUnit found;
    bool slice = false;
    auto unit = next_unit(access_unit, 0);
    if (unit <= access_unit.size() &&
        std::ranges::any_of(access_unit.first(unit - 3), [](auto byte) { return byte != 0; }))
        return fail("аппаратный H264: выход не Annex B");
    for (; unit <= access_unit.size(); unit = next_unit(access_unit, unit)) {
        if (unit == access_unit.size()) return fail("аппаратный H264: пустой NAL");
        const auto header = access_unit[unit];
        if (header & 0x80) return fail("аппаратный H264: forbidden_zero_bit");
        const auto type = unit_type(header);
        slice = slice || (type >= first_slice && type <= idr_slice);
        found.idr = found.idr || type == idr_slice;
        found.pps = found.pps || type == pps;
        if (type == sps) {
            found.sps = true;
            if (unit + 1 == access_unit.size() || access_unit[unit + 1] != high_profile)
                return fail("аппаратный H264: SPS не High profile");
        }
    }
    if (!slice) return fail("аппаратный H264: нет Annex B VCL");
    return found;
}

std::optional<SliceFields> slice_fields(ByteView access_unit) {
    auto unit = next_unit(access_unit, 0);
    while (unit < access_unit.size() && unit_type(access_unit[unit]) != sps) unit = next_unit(access_unit, unit);
    if (unit >= access_unit.size()) return std::nullopt;
    BitReader in(access_unit.subspan(unit + 1, std::min<std::size_t>(access_unit.size() - unit - 1, 64)));
    const bool high = in.take(8) == high_profile;
    in.take(16);                                // constraints and level
    if (in.number() != 0) return std::nullopt;  // which parameters these are
    // 4:2:0 in 8 bits, without matrices
    if (high && (in.number() != 1 || in.number() || in.number() || in.take(2))) return std::nullopt;
    const auto width = [&] { return int(std::min(in.number(), 100u)) + 4; };
    SliceFields fields{width(), 0};
    const auto order = in.number();
    if (order == 0) fields.order_bits = width();
    in.number();  // reference pictures
    in.take(1);
    in.number(), in.number();  // size
    const bool whole_frames = in.take(1);
    if (order == 1 || !whole_frames || fields.frame_number_bits > 16 || fields.order_bits > 16) return std::nullopt;
    return fields;
}

void set_order(Bytes& access_unit, const SliceFields& fields, std::uint32_t order) {
    constexpr std::size_t most = 32;  // bytes that the field lies in
    for (auto unit = next_unit(access_unit, 0); unit < access_unit.size(); unit = next_unit(access_unit, unit)) {
        if (unit_type(access_unit[unit]) != first_slice) continue;
        const auto begin = unit + 1;
        BitReader in(ByteView(access_unit).subspan(begin, std::min(most, access_unit.size() - begin)));
        in.number(), in.number(), in.number();  // first macroblock, type, parameters
        in.take(fields.frame_number_bits);
        const auto first = in.at(), last = first + std::size_t(fields.order_bits);
        // Up to a byte that is none of the field's and not 0, so that what follows can stay as it is.
        Bytes head;
        auto end = begin;
        for (int zeros = 0; end < access_unit.size() && (head.size() * 8 < last + 8 || !head.back()); ++end) {
            const auto byte = access_unit[end];
            const bool inserted = zeros >= 2 && byte == 3;
            zeros = byte ? 0 : zeros + 1;
            if (!inserted) head.push_back(byte);
        }
        if (head.size() * 8 < last) return;
        for (auto bit = first; bit < last; ++bit) {
            const auto mask = std::uint8_t(0x80 >> bit % 8);
            const bool set = order >> (last - 1 - bit) & 1;
            head[bit / 8] = std::uint8_t(set ? head[bit / 8] | mask : head[bit / 8] & ~mask);
        }
        Bytes written;
        int zeros = 0;
        for (const auto byte : head) put_byte(written, zeros, byte);
        const auto at = access_unit.begin() + std::ptrdiff_t(begin);
        access_unit.insert(access_unit.erase(at, at + std::ptrdiff_t(end - begin)), written.begin(), written.end());
    }
}

Bytes grey_picture(Size size) {
    const auto across = (size.width + 15) / 16, down = (size.height + 15) / 16;
    Bytes unit;
    const auto begin = [&](std::uint8_t header) {
        append(unit, Bytes{0, 0, 0, 1, header});
        return BitWriter(unit);
    };
    const auto end = [](BitWriter& out) {
        out.put(1, 1);
        out.align();
    };
    auto stream = begin(0x67);
    stream.put(24, 66 << 16 | 52);                                        // Baseline, for the largest pictures
    for (const std::uint32_t value : {0, 0, 2, 1}) stream.number(value);  // no order of display, one reference
    stream.put(1, 0);
    stream.number(across - 1);
    stream.number(down - 1);
    stream.put(4, 0b1100);  // whole frames
    end(stream);
    auto pictures = begin(0x68);
    pictures.put(16, 0b1100'1110'0011'1000);  // nothing unusual
    end(pictures);
    auto slice = begin(0x65);
    slice.number(0);
    slice.number(7);  // all of it coded by itself
    slice.number(0);
    slice.put(4, 0);       // its number
    slice.put(4, 0b1001);  // no other one is kept; the usual quantiser
    for (std::uint32_t block = 0; block < across * down; ++block) slice.put(8, 0b00100111);  // as its neighbours
    end(slice);
    return unit;
}

}  // namespace qz::picture
