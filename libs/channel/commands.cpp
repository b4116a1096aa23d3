#include "channel/commands.h"

#include "proto/compact.h"

static_assert(qz::proto::IndexIn<qz::command::GroupRemove, qz::ClientCommand::Variant>::value == 103,
              "a message is known by its place: new ones come last");

namespace qz::proto {

template class OneOf<CommandSet>;
template void pack_to(Bytes&, const ClientCommand&);
template std::optional<ClientCommand> unpack(ByteView, const char**);

}  // namespace qz::proto
