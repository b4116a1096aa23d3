// The specialist's mouse and keyboard on their way to the peer.
#pragma once
#include "host/host.h"

namespace qz::host {

// Pointer moves go out every 16 ms at most, the newest one only. Nothing overtakes an earlier move.
void send_input(Seat& seat, const proto::InputEvent& event);

// Sends the moves whose time has come. The earliest one that is still held, if any, is due at the returned time.
std::optional<Instant> send_held_moves(Host& host);

}  // namespace qz::host
