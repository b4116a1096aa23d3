// The clear datagrams of a path: probes that look for a road, and challenges that check a new address of the peer.
//
//   "qz-probe-1" | kind | token (8 bytes, big-endian; challenges only) | session id
#pragma once
#include <optional>
#include <string_view>

#include "base/bytes.h"

namespace qz::link {

struct Probe {
    enum Kind : std::uint8_t { probe, probe_reply, challenge, challenge_reply };
    Kind kind;
    std::uint64_t token = 0;
    std::string_view session_id = {};  // lies in the datagram when read

    static constexpr std::string_view magic = "qz-probe-1";
};

Bytes encode_probe(const Probe& probe);
std::optional<Probe> read_probe(ByteView datagram);

// The size of an encoded challenge.
inline std::size_t challenge_size(std::string_view session_id) { return Probe::magic.size() + 9 + session_id.size(); }

}  // namespace qz::link
