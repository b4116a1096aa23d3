// The chat of a session. Each line is sent in two forms, for older peers and numbered, and shown once; numbered lines
// are repeated until they are acknowledged.
#pragma once
#include "host/host.h"

namespace qz::host {

// Sends and shows a line that was typed here. When it can't be taken, its writer is told why.
Result<> chat_send(Host& host, Seat& seat, std::string_view text);
void chat_receive(Host& host, Seat& seat, ByteView payload);
// Repeats what was not acknowledged, and gives up in the end. For a clock of 500 ms.
void chat_retry(Host& host, Seat& seat);

// What was said, but for what somebody else read at this PC.
void show_chat(Program& program, const Seat& seat);

}  // namespace qz::host
