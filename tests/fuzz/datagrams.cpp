// The clear datagrams that anybody on the network can send: LAN messages and probes.
#include <cstdlib>

#include "lan/messages.h"
#include "link/probe.h"

using namespace qz;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    Bytes datagram(as_bytes("qz-lan-1").begin(), as_bytes("qz-lan-1").end());
    append(datagram, {data, size});
    if (const auto message = lan::decode(datagram)) {
        const auto packed = lan::encode(*message);
        const auto again = lan::decode(packed);
        if (!again || lan::encode(*again) != packed) std::abort();
    }
    datagram.assign(link::Probe::magic.begin(), link::Probe::magic.end());
    append(datagram, {data, size});
    if (const auto probe = link::read_probe(datagram); probe && link::encode_probe(*probe) != datagram) std::abort();
    return 0;
}
