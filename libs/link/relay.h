// The relay of a session whose two PCs can't reach each other: one QUIC connection with a stream for each lane.
// The urgent lane always exists; what belongs to another that did not open goes there too.
#pragma once
#include "link/path_relay.h"

namespace qz::link {

// Joins with the ticket. The object that comes back ends everything about it when it goes.
Task<Result<std::unique_ptr<PathRelay>>> join_relay(proto::wire::RelayTicket ticket, Bytes relay_cert,
                                                    std::function<void()> wake);

// What has come over all relays since the program started.
struct RelayCounters {
    std::uint64_t frames[3];  // by lane
    std::uint64_t broken;     // frames that made no sense; each ended its lane
    std::uint64_t delivered;  // taken by the sessions
};
const RelayCounters& relay_counters();

}  // namespace qz::link
