// The clipboards of the two PCs of a session.
#pragma once
#include "host/host.h"

namespace qz::host {

// Runs as long as the host.
Task<> keep_clipboard(Host& host);

// From a peer that may use the clipboard.
void on_clipboard_payload(Host& host, Seat& seat, ByteView payload);

// The peer copied these files, and all of them have arrived.
void on_copied_files(Host& host, Seat& seat, const std::vector<platform::Path>& files);

}  // namespace qz::host
