/*
 * Turns a Probe into its datagram and back, and refuses to read what does not fit the layout.
 */
#include "link/probe.h"

#include <bit>

#include "base/text.h"
#include "proto/compact.h"

namespace qz::link {

static bool has_token(Probe::Kind kind) { return kind == Probe::challenge || kind == Probe::challenge_reply; }

Bytes encode_probe(const Probe& probe) {
    Bytes bytes(Probe::magic.begin(), Probe::magic.end());
    bytes.push_back(probe.kind);
    // append_le writes the low byte first, so swapping beforehand puts the token on the wire high
    // byte first.
    if (has_token(probe.kind)) append_le(bytes, std::byteswap(probe.token));
    append(bytes, as_bytes(probe.session_id));
    return bytes;
}

std::optional<Probe> read_probe(ByteView datagram) {
    if (!as_text(datagram).starts_with(Probe::magic)) return std::nullopt;
    auto rest = datagram.subspan(Probe::magic.size());
    // The kinds run from 0 to 3 without a gap, so one comparison covers them; a kind added at the
    // end has to move this bound.
    if (rest.empty() || rest[0] > Probe::challenge_reply) return std::nullopt;
    Probe probe{Probe::Kind(rest[0])};
    rest = rest.subspan(1);
    if (has_token(probe.kind)) {
        if (rest.size() < 8) return std::nullopt;
        probe.token = std::byteswap(load_le<std::uint64_t>(rest.data()));
        rest = rest.subspan(8);
    }
    if (rest.empty() || rest.size() > 64 || !is_utf8(as_text(rest))) return std::nullopt;
    probe.session_id = as_text(rest);
    return probe;
}

}  // namespace qz::link
