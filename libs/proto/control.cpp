#include "proto/control.h"

#include "proto/compact.h"

namespace qz::proto {

static_assert(IndexIn<control::SpecialistName, ControlMessage::Variant>::value == 42,
              "a message is known by its place: new ones come last");

template class OneOf<ControlSet>;
template void pack_to(Bytes&, const ControlMessage&);
template std::optional<ControlMessage> unpack(ByteView, const char**);

}  // namespace qz::proto
