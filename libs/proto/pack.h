// Messages to bytes and back, the same way for all of them:
//
//   Bytes bytes = pack(message);
//   if (auto message = unpack<ControlMessage>(bytes)) ...
//
// A message set compiles its two functions once, in its own .cpp; that is what the `extern template` lines
// below each set mean. For a small message that is only used in one place, include compact.h, which also tells
// how everything is encoded.
#pragma once
#include <optional>

#include "base/bytes.h"

namespace qz::proto {

// An index that no message uses any more: refused when read.
template <int index>
struct Reserved {};

// Appends the encoded message to `out`.
template <class T>
void pack_to(Bytes& out, const T& message);

template <class T>
Bytes pack(const T& message) {
    Bytes out;
    pack_to(out, message);
    return out;
}

// Reads one message from the front of `bytes`; what follows it is ignored. Nothing when it does not decode;
// `fault` then says why.
template <class T>
std::optional<T> unpack(ByteView bytes, const char** fault = nullptr);

}  // namespace qz::proto
