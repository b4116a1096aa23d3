// What a peer's packet does on this PC.
#pragma once
#include "host/host.h"

namespace qz::host {

void on_packet(Host& host, Seat& seat, const link::PathPacket& packet);

// The same for a sealed message that came through the control server, before there was a path: passwords, codes and
// the answers to them.
void on_relayed(Host& host, Seat& seat, ByteView body);

}  // namespace qz::host
