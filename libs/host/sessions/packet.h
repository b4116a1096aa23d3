// What a peer's packet does on this PC.
#pragma once
#include "host/host.h"

namespace qz::host {

void on_packet(Host& host, Seat& seat, const link::PathPacket& packet);

// Some of this PC's sound, to a peer that wants to hear it.
void send_sound(Seat& seat, ByteView payload);

// Hands on the peer's sound as far as its turn has come.
void play_sound(Host& host, Seat& seat);

// Takes a seat's packets until the seat or its path is gone.
void start_receiving(Host& host, Seat& seat);

}  // namespace qz::host
