// The files of all sessions (seats/seat_files.h) in turn.
#pragma once
#include "host/seats/host.h"

namespace qz::host {

// Goes on with the files of all sessions until nothing is left to do; to be called whenever there is something new.
void move_files(Host& host);
// A single file is on its way already, in whatever session.
bool any_streaming(const Host& host);
// Reads the owner's largest size again. When it has changed, what is being received ends.
void refresh_file_limit(Host& host);

}  // namespace qz::host
