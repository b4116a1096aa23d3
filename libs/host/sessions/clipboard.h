// The clipboards of the two PCs of a session.
#pragma once
#include "host/host.h"

namespace qz::host {

// Runs as long as the host.
Task<> keep_clipboard(Host& host);

// From a peer that may use the clipboard.
void on_clipboard_payload(Host& host, Seat& seat, ByteView payload);

// Files that the peer had copied, received: puts them into this PC's clipboard. False when it does not take them.
bool accept_shelf(Host& host, Seat& seat, std::vector<platform::Path> files);

}  // namespace qz::host
