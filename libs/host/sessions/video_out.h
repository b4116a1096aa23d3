// This PC's pictures and pointer on their way to the peers that watch.
#pragma once
#include "host/host.h"

namespace qz::host {

// Takes what the desktop feeds have ready. To be called when a feed or a peer's video writer wakes the host.
void send_video(Host& host);

// Keeps up with what the road to a peer carries, and lets its video go as fast. To be called often.
void probe_road(Seat& seat);

}  // namespace qz::host
