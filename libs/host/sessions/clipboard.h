// The clipboards of the two PCs of a session.
#pragma once
#include "host/host.h"

namespace qz::host {

// Runs as long as the host.
Task<> keep_clipboard(Host& host);

// From a peer that may use the clipboard.
void on_clipboard_payload(Host& host, Seat& seat, ByteView payload);

// Files that the peer has copied begin to come. What this gives puts them into this PC's clipboard once they are there;
// false when it does not take them.
std::function<bool(std::vector<platform::Path>)> expect_shelf(Host& host, Seat& seat);

}  // namespace qz::host
