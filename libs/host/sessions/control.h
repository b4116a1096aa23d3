// What the two ends of a session tell each other about the session itself.
#pragma once
#include "host/host.h"

namespace qz::host {

// Does what the message asks, if its sender may ask that now.
void on_control(Host& host, Seat& seat, ByteView payload);

// The same for a sealed message that came through the control server, before there was a path: passwords, codes and
// the answers to them.
void on_relayed(Host& host, Seat& seat, ByteView body);

}  // namespace qz::host
