#include "proto/sound.h"

#include "proto/compact.h"

namespace qz::proto {

Bytes pack_audio(ByteView sound) { return pack(sound); }

std::optional<Bytes> unpack_audio(ByteView payload) {
    auto sound = unpack<Bytes>(payload);
    if (sound && (sound->empty() || sound->size() > 960 || sound->size() % 2)) sound.reset();
    return sound;
}

}  // namespace qz::proto
