// Devices whose sessions the person here has ended: for a while they have to ask, whatever else would let them in.
#pragma once
#include "host/host.h"

namespace qz::host {

void send_away(Host& host, const Seat& seat);
// The person lets it in again.
void call_back(Host& host, const proto::PublicKey& device);
// `surely`: the click can't have been a specialist's own.
bool was_sent_away(const Host& host, const Seat& seat, bool surely);

// Those of an earlier run: updates wait for the end of the last session.
void recall_sent_away(Host& host);

}  // namespace qz::host
