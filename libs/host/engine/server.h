// The link to the control server over all its changes: found, lost, found again, moved to a nearer node. Sessions go on
// meanwhile; the server hears of them again on the next link.
#pragma once
#include "host/host.h"

namespace qz::host {

// Does nothing while such an attempt is under way.
void connect_server(Host& host);

// Looks for a better node when that is due. For a clock of 500 ms.
void look_after_server(Host& host);
void call_missing_server(Host& host);  // for one of 10 s

// Tells the specialist's program, once there is one, that the host moved to another control node.
void offer_node(Host& host);

// Tells the server which sessions have lost their path, so that it leads them to a new one. For every such tick.
void report_lost_paths(Host& host);

}  // namespace qz::host
