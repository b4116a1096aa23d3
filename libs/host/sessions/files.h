// Files and remote disk inside a session.
#pragma once
#include "host/host.h"
#include "proto/disk.h"

namespace qz::host {

// A payload of the disk channel or of the old file channel from a ready seat. Asks for the owner's rights first.
void on_files(Host& host, Seat& seat, proto::Channel channel, ByteView payload);

}  // namespace qz::host
