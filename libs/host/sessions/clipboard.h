// The clipboards of the two PCs of a session.
#pragma once
#include "host/host.h"

namespace qz::host {

// Runs as long as the host.
Task<> keep_clipboard(Host& host);

// From a peer that may use the clipboard.
void on_clipboard_payload(Host& host, Seat& seat, ByteView payload);

// To be called when files that the peer has copied begin to come. Gives the function that puts them into this PC's
// clipboard once they are there; that one says false when they stay out of it.
std::function<bool(std::vector<platform::Path>)> expect_shelf(Host& host, Seat& seat);

}  // namespace qz::host
