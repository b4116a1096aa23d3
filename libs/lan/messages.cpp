#include "lan/messages.h"

#include <algorithm>

#include "platform/random.h"
#include "proto/compact.h"

namespace qz::lan {

static constexpr std::string_view magic = "qz-lan-1";
static_assert(proto::IndexIn<RevealAnswer, LanMsg>::value == 16, "a message is known by its place: new ones come last");

Bytes encode(const LanMsg& message) {
    Bytes datagram(magic.begin(), magic.end());
    proto::pack_to(datagram, message);
    return datagram;
}

std::optional<LanMsg> decode(ByteView datagram) {
    if (!as_text(datagram).starts_with(magic)) return std::nullopt;
    return proto::unpack<LanMsg>(datagram.subspan(magic.size()));
}

Result<std::string> new_session_id() {
    const auto id = platform::random_bytes<8>();
    if (!id) return fail(id.error());
    return "lan-" + to_hex(*id);
}

bool valid_session_id(std::string_view text) {
    return text.size() >= 8 && text.size() <= 40 && text.starts_with("lan-") && std::ranges::all_of(text, [](char c) {
               return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
           });
}

}  // namespace qz::lan
