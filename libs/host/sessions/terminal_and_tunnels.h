// Commands that a peer runs on this PC, and TCP connections through the session.
#pragma once
#include "host/host.h"

namespace qz::host {

void on_terminal(Host& host, Seat& seat, const proto::terminal::Message& message);
void send_terminal(Seat& seat, const terminal::Messages& answers);

void on_tunnel(Host& host, Seat& seat, const proto::TunnelMsg& message);
// Those of the seat, made when there are none yet.
tunnel::Tunnels& tunnels_of(Host& host, Seat& seat);

// Goes on with both. For a clock of some 40 ms.
void tick_terminal_and_tunnels(Host& host, Seat& seat);

}  // namespace qz::host
