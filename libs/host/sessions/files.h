// Files, remote disk and clipboard inside a session.
#pragma once
#include "host/host.h"
#include "proto/clipboard.h"
#include "proto/disk.h"

namespace qz::host {

// A payload of the disk channel or of the old file channel from a ready seat. Asks for the owner's rights first.
void on_files(Host& host, Seat& seat, proto::Channel channel, ByteView payload);

// Called with what the rights allow only.
void on_clipboard_payload(Host& host, Seat& seat, ByteView payload);
// Files that the peer had copied, received: puts them into this PC's clipboard. False when it does not take them.
bool accept_shelf(Host& host, Seat& seat, std::vector<platform::Path> files);

}  // namespace qz::host
