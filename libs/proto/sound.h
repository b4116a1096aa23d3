// The sound of the supported PC (channel 8): an even number of bytes, 2 to 960 a payload.
#pragma once
#include "proto/pack.h"

namespace qz::proto {

Bytes pack_audio(ByteView sound);
std::optional<Bytes> unpack_audio(ByteView payload);

}  // namespace qz::proto
