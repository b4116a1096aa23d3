#include "video/h264.h"

#include <algorithm>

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

}  // namespace qz::picture
