#include "channel/events.h"

#include "proto/compact.h"

static_assert(qz::proto::IndexIn<qz::event::AddressBookGrouped, qz::ServiceEvent::Variant>::value == 66,
              "a message is known by its place: new ones come last");

namespace qz::proto {

template class OneOf<EventSet>;
template void pack_to(Bytes&, const ServiceEvent&);
template std::optional<ServiceEvent> unpack(ByteView, const char**);

}  // namespace qz::proto
