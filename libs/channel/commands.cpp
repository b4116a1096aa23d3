#include "channel/commands.h"

#include "proto/compact.h"

static_assert(std::variant_size_v<qz::ClientCommand::Variant> == 104,
              "a message is known by its place: new ones come last");

namespace qz::proto {

template class OneOf<CommandSet>;
template void pack_to(Bytes&, const ClientCommand&);
template std::optional<ClientCommand> unpack(ByteView, const char**);

}  // namespace qz::proto
