// Files, remote disk and clipboard inside a session.
#pragma once
#include "host/host.h"
#include "proto/clipboard.h"
#include "proto/disk.h"

namespace qz::host {

// A payload of the disk channel or of the old file channel from a ready seat. Asks for the owner's rights first.
void on_files(Host& host, Seat& seat, proto::Channel channel, ByteView payload);

// These are called with what the rights allow only.
void on_disk_message(Host& host, Seat& seat, proto::DiskMsg message);
void on_file_message(Host& host, Seat& seat, proto::FileMsg message);  // of older peers
void on_clipboard_payload(Host& host, Seat& seat, ByteView payload);

}  // namespace qz::host
