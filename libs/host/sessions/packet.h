// What a peer's packet does on this PC.
#pragma once
#include "host/seats/host.h"

namespace qz::host {

void on_packet(Host& host, Seat& seat, const link::PathPacket& packet);

}  // namespace qz::host
