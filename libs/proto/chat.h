// Chat lines (channel 6), in two forms: a numbered packet, which is acknowledged, and the bare line of older peers.
#pragma once
#include <string>
#include <string_view>

#include "proto/pack.h"

namespace qz::proto {

// The line as it is sent and shown: trimmed, at most 400 characters and 1349 bytes, so that both forms of it fit
// into one sealed datagram and carry the same text.
std::string_view bounded_chars(std::string_view text);

struct ChatPacket {
    std::uint32_t line;      // counted from 1; 0 in a packet that only acknowledges
    std::uint32_t received;  // every line of the other side up to this one has come
    std::string text;        // empty in an acknowledgement
};

Bytes chat2_packet(std::uint32_t line, std::uint32_t received, std::string_view text);
std::optional<ChatPacket> unpack_chat2(ByteView payload);

Bytes chat_line(std::string_view text);
std::optional<std::string> unpack_chat(ByteView payload);  // nothing for an empty line

}  // namespace qz::proto
