// What the service and its decoder process say to each other. Both are the same program, so it goes as it lies in
// memory.
#pragma once
#include <span>
#include <type_traits>

#include "video/picture.h"

namespace qz::picture {

// The frame follows. With the first picture on a canvas comes its memory.
struct DecodeRequest {
    std::uint32_t au, width, height, length;
    std::uint32_t canvas;  // its number
    std::uint32_t key, anew, bgra, nv12;
};

// The first one says that the process is ready.
struct DecodeReply {
    std::uint32_t failed, bgra, nv12;
    Rows changed;
    char failure[100];  // ends with a zero
};

template <class T>
    requires std::has_unique_object_representations_v<T>
std::span<std::uint8_t> raw(T& message) {
    return {reinterpret_cast<std::uint8_t*>(&message), sizeof message};
}

}  // namespace qz::picture
