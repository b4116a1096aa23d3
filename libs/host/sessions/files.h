// Files, remote disk and clipboard inside a session. All are called for ready seats only, and only with what the
// owner's rights allow.
#pragma once
#include "host/host.h"
#include "proto/clipboard.h"
#include "proto/disk.h"

namespace qz::host {

void on_disk_message(Host& host, Seat& seat, proto::DiskMsg message);
void on_file_message(Host& host, Seat& seat, proto::FileMsg message);  // of older peers
void on_clipboard_payload(Host& host, Seat& seat, ByteView payload);

}  // namespace qz::host
