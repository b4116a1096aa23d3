// This PC's pictures and pointer on their way to the peers that watch.
#pragma once
#include "host/seats/host.h"

namespace qz::host {

// Takes what the desktop feeds have ready. To be called when a feed or a peer's video writer wakes the host.
void send_video(Host& host);

}  // namespace qz::host
