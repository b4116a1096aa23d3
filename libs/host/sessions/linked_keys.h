// A specialist who is in a session with this PC gets into further ones without being asked for anything: this PC gives
// him a key, which counts as long as that first session lasts.
#pragma once
#include "host/host.h"

namespace qz::host {

// Which device had a session with this PC, for later runs of the service too (lan/trust.h).
void remember_device(Host& host, const std::string& address, const proto::PublicKey& device);
// Viewer side: whether another device had this session, or the number that was dialled, before.
bool is_another_pc(const Host& host, const Seat& seat, const proto::PublicKey& device);
// Viewer side: whether that is another device which the specialist hasn't chosen yet, by typing the password there or,
// where none is asked for, by pressing something. Until then nothing is kept about it as if it were the known one.
bool is_stand_in(const Host& host, const Seat& seat, const proto::PublicKey& device);

// At both ends of all sessions; remembers their devices, too. For a clock of 500 ms.
void exchange_link_keys(Host& host);

}  // namespace qz::host
