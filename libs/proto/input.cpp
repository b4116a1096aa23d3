/*
 * Provides the single instantiation of InputEvent's encoding that input.h declares extern.
 */
#include "proto/input.h"

#include "proto/compact.h"

namespace qz::proto {

template void pack_to(Bytes&, const InputEvent&);
template std::optional<InputEvent> unpack(ByteView, const char**);

}  // namespace qz::proto
