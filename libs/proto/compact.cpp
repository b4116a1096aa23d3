#include "proto/compact.h"

#include "base/text.h"

namespace qz::proto::compact {

void put_varint(Bytes& out, std::uint64_t value) {
    while (value >= 0x80) {
        out.push_back(std::uint8_t(value) | 0x80);
        value >>= 7;
    }
    out.push_back(std::uint8_t(value));
}

void put_bytes(Bytes& out, ByteView value) {
    put_varint(out, value.size());
    append(out, value);
}

bool Reader::refuse(const char* why) {
    fault = why;
    return false;
}
bool Reader::refuse_end() { return refuse("Hit the end of buffer, expected more data"); }
bool Reader::refuse_index() { return refuse("Serde Deserialization Error"); }

bool Reader::take(std::size_t size, ByteView& part) {
    if (size > rest.size()) return refuse_end();
    part = rest.first(size);
    rest = rest.subspan(size);
    return true;
}

bool Reader::take_length(ByteView& part) {
    std::uint64_t size;
    return varint(size) && take(size, part);
}

bool Reader::take_text(ByteView& part) {
    return take_length(part) && (is_utf8(as_text(part)) || refuse("Tried to parse invalid utf-8"));
}

bool Reader::take_flag(bool& flag, const char* why) {
    ByteView part;
    if (!take(1, part)) return false;
    flag = part[0] == 1;
    return part[0] <= 1 || refuse(why);
}

bool Reader::varint(std::uint64_t& value, int width) {
    constexpr auto endless = "Found a varint that didn't terminate. Is the usize too big for this platform?";
    value = 0;
    for (int shift = 0; shift < width; shift += 7) {
        if (rest.empty()) return refuse_end();
        const std::uint64_t byte = rest.front();
        rest = rest.subspan(1);
        if (width - shift < 7 && (byte & 0x7f) >> (width - shift)) break;
        value |= (byte & 0x7f) << shift;
        if (!(byte & 0x80)) return true;
    }
    return refuse(endless);
}

}  // namespace qz::proto::compact
