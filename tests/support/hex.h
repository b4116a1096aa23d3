// Bytes written out by hand.
#pragma once
#include <charconv>

#include "base/bytes.h"

namespace qz::test {

// Pairs of digits; spaces may stand between them.
inline Bytes from_hex(std::string_view text) {
    Bytes bytes;
    for (std::size_t i = 0; i + 1 < text.size(); i += text[i] == ' ' ? 1 : 2)
        if (text[i] != ' ') std::from_chars(text.data() + i, text.data() + i + 2, bytes.emplace_back(), 16);
    return bytes;
}

template <std::size_t N = 32>
ByteArray<N> array_from_hex(std::string_view text) {
    ByteArray<N> array{};
    const Bytes bytes = from_hex(text);
    std::copy_n(bytes.begin(), std::min(N, bytes.size()), array.begin());
    return array;
}

}  // namespace qz::test
