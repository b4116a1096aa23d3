// A fuzzer's input as a sequence of payloads: for each a byte that tells what to do with it, its length (16 bits) and
// the payload.
#pragma once
#include <algorithm>

#include "base/bytes.h"

namespace qz::fuzz {

void for_each_piece(ByteView input, auto take) {
    while (input.size() >= 3) {
        const std::uint8_t kind = input[0];
        const std::size_t size = std::min<std::size_t>(load_le<std::uint16_t>(&input[1]), input.size() - 3);
        take(kind, input.subspan(3, size));
        input = input.subspan(3 + size);
    }
}

}  // namespace qz::fuzz
