// Sessions that end by themselves, and what follows the end of one. All but the first for a clock of 500 ms.
#pragma once
#include "host/host.h"

namespace qz::host {

// Ends a session of this PC's specialist that has no road. With its password it comes back by itself.
void lose_session(Host& host, std::string session);

// What the two ends had still to say about their key went down with somebody's link to the server.
void close_calls_without_key(Host& host);
void close_idle_sessions(Host& host);
// Whoever never gives the password holds a place that others need, and holds up every installer.
void close_unproven_sessions(Host& host);
// The other PC has gone, or there is no way to it.
void close_stranded_sessions(Host& host);

// Takes leave of those that are over.
void drop_closed(Host& host);
// Locks this PC after its last session when its owner wants that.
void lock_after_last_session(Host& host);

}  // namespace qz::host
