#include "proto/chat.h"

#include "base/text.h"
#include "proto/compact.h"

namespace qz::proto {

namespace {
constexpr std::string_view magic = "\xff\xfdQZ";
}

std::string_view bounded_chars(std::string_view text) { return trim(first_bytes(first_chars(trim(text), 400), 1349)); }

Bytes chat2_packet(std::uint32_t line, std::uint32_t received, std::string_view text) {
    Bytes packet(magic.begin(), magic.end());
    pack_to(packet, ChatPacket{line, received, std::string(bounded_chars(text))});
    return packet;
}

std::optional<ChatPacket> unpack_chat2(ByteView payload) {
    if (!as_text(payload).starts_with(magic)) return {};
    auto packet = unpack<ChatPacket>(payload.subspan(magic.size()));
    if (packet) packet->text = std::string(bounded_chars(packet->text));
    return packet;
}

Bytes chat_line(std::string_view text) { return pack(bounded_chars(text)); }

std::optional<std::string> unpack_chat(ByteView payload) {
    const auto text = unpack<std::string_view>(payload);
    if (!text || bounded_chars(*text).empty()) return {};
    return std::string(bounded_chars(*text));
}

}  // namespace qz::proto
