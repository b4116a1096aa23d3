// The form of every signed list: a length (2 bytes), the body, an Ed25519 signature (64 bytes).
#pragma once
#include <optional>

#include "base/bytes.h"

namespace qz::proto {

struct SignedBody {
    ByteView body, signature;

    static constexpr std::size_t frame = 2 + 64;  // what lies around a body
};

// Nothing when the lengths don't match.
inline std::optional<SignedBody> split_signed(ByteView packed) {
    if (packed.size() < SignedBody::frame) return std::nullopt;
    const std::size_t size = load_le<std::uint16_t>(packed.data());
    if (packed.size() != size + SignedBody::frame) return std::nullopt;
    return SignedBody{packed.subspan(2, size), packed.last(64)};
}

}  // namespace qz::proto
