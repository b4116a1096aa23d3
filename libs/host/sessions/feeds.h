// What the peers that watch this PC ask of its desktop feeds together.
#pragma once
#include "host/host.h"

namespace qz::host {

// Which feeds are live, how their pictures are made, and whether the person's own input is blocked. To be called when
// seats come, go or change, and now and then.
void refresh_live(Host& host);

// From now on the peer watches another feed.
void change_feed(Host& host, Seat& seat, const DesktopFeed::Choice& choice);

// Keeps up with what the roads to the watching peers carry. To be called all the time.
void tick_quality(Host& host);

}  // namespace qz::host
