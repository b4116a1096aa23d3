#include "proto/wire.h"

#include "proto/compact.h"
#include "proto/errors.h"

namespace qz::proto {

namespace {

constexpr std::uint32_t relay_data = 23;
static_assert(std::same_as<std::variant_alternative_t<relay_data, Wire::Variant>, wire::RelayData>);
static_assert(IndexIn<wire::GroupRemove, Wire::Variant>::value == 85,
              "a message is known by its place: new ones come last");

}  // namespace

template class OneOf<WireSet>;
template void pack_to(Bytes&, const Wire&);
template std::optional<Wire> unpack(ByteView, const char**);

Result<Wire> unpack_wire(ByteView body) {
    auto message = unpack<Wire>(body);
    if (!message) return fail(undecodable);
    return std::move(*message);
}

void pack_relay_data(Bytes& out, const RelayDataView& data) {
    out.clear();
    out.reserve(data.session_id.size() + data.body.size() + 16);
    compact::put_varint(out, relay_data);
    pack_to(out, data);
}

std::optional<RelayDataView> unpack_relay_data(ByteView message) {
    if (message.empty() || message[0] != relay_data) return {};
    return unpack<RelayDataView>(message.subspan(1));
}

}  // namespace qz::proto
