#include "video/avc444_frame.h"

namespace qz::picture {
namespace {

// The trailer: bit 0 of a byte says that the auxiliary unit is a key frame, its length, the mark.
constexpr std::string_view mark = "AX44";

}  // namespace

FrameParts frame_parts(ByteView frame) {
    if (frame.size() <= trailer_size || !as_text(frame).ends_with(mark)) return {frame, {}, false};
    const auto body = frame.first(frame.size() - trailer_size);
    const auto* trailer = body.data() + body.size();
    const std::size_t length = load_le<std::uint32_t>(trailer + 1);
    if (length == 0 || length >= body.size()) return {frame, {}, false};
    return {body.first(body.size() - length), body.last(length), (trailer[0] & 1) != 0};
}

void append_auxiliary(Bytes& frame, ByteView access_unit, bool key) {
    append(frame, access_unit);
    frame.push_back(key);
    append_le(frame, std::uint32_t(access_unit.size()));
    append(frame, as_bytes(mark));
}

}  // namespace qz::picture
