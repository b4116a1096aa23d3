// The system's cryptographic random generator.
#pragma once
#include <span>

#include "base/bytes.h"
#include "base/result.h"

namespace qz::platform {

// Fills `to`, or fails; it never leaves weak bytes.
Result<> fill_random(std::span<std::uint8_t> to);

template <std::size_t N>
Result<ByteArray<N>> random_bytes() {
    ByteArray<N> bytes;
    if (auto filled = fill_random(bytes); !filled) return std::unexpected(filled.error());
    return bytes;
}

}  // namespace qz::platform
