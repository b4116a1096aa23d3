// The picture and the pointer of a peer's PC on their way to the specialist's program.
#pragma once
#include "host/host.h"

namespace qz::host {

// Starts what decodes the peer's pictures, so that the first one needn't wait for it.
void prepare_video(Host& host, Seat& seat);
// A chunk of a picture, or parity for some.
void on_video(Host& host, Seat& seat, proto::Channel channel, ByteView payload);
// For a clock of 500 ms, until it is there.
void ask_for_first_picture(Host& host, Seat& seat);
void on_cursor(Host& host, Seat& seat, ByteView payload);

}  // namespace qz::host
