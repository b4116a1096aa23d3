// The frame of full-chroma video: the main access unit, the auxiliary one, and a trailer that tells them apart. Who
// does not know the trailer still decodes the main one.
#pragma once
#include "base/bytes.h"

namespace qz::picture {

inline constexpr std::size_t trailer_size = 9;

struct FrameParts {
    ByteView main, auxiliary;  // a plain frame is all main
    bool auxiliary_key = false;
};
FrameParts frame_parts(ByteView frame);

// `frame` holds the main access unit.
void append_auxiliary(Bytes& frame, ByteView access_unit, bool key);

}  // namespace qz::picture
