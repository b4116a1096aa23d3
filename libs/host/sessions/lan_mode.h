// Sessions over the local network: what joins requests, dials and the listener to seats.
#pragma once
#include "host/host.h"

namespace qz::host {

// As the owner of this PC has set it.
void start_lan(Host& host);
// Listens on `port` from now on. False, and everything stays as it was, when another program has it.
bool open_lan_listener(Host& host, std::uint16_t port);

// A peer who asked to come in shows that he has our answer: only now is he worth a word.
void peer_heard_us(Host& host, Seat& seat);

// What the listener and the dials report.
void on_lan_event(Host& host, lan::LanEvent event);

// Looks up the PC at an address or name and dials it, for the specialist here. With a screen, other dials go on beside
// this one.
void connect_lan(Host& host, std::string target, std::optional<std::uint8_t> screen,
                 std::shared_ptr<LocalAttempt> attempt);
// Ends all dials of a user, also where the address is still being looked up.
void cancel_dials(Host& host, std::uint32_t user);
// Ends the dial of a session; false when there is none. The other PC is not told.
bool retire_dial(Host& host, std::string_view session);

bool lan_sessions(const Host& host);  // whether there are any
// Lets the peers hear that their sessions go on. For a clock of 500 ms.
void keep_lan_sessions(Host& host);

}  // namespace qz::host
