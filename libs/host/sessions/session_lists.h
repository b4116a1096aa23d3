// The sessions and requests of this PC as its programs list them.
#pragma once
#include "host/host.h"

namespace qz::host {

// Send the lists to the person's programs, and to the specialist's that asked for them, where they changed. For every
// turn.
void sync_incoming_sessions(Host& host);
void sync_incoming_requests(Host& host);

// Those that run on this PC, for a Client program: who has left the screen still learns how those end that he saw.
event::LiveSessions live_sessions(const Host& host, const Program& program);
void announce_live_sessions(Host& host);
void tell_live_sessions(Host& host);  // when others do than at the last call

// Nothing unless the seat is let in.
std::optional<event::IncomingSessionInfo> active_incoming_info(const Seat& seat);

// His number, or the address that he calls from.
std::string specialist_of(const Seat& seat);

// The digits by which the person here and the specialist can see that nobody sits between them; nothing before their
// keys are agreed.
std::optional<event::CheckCode> check_code(const Seat& seat);
// Tells the programs of this PC, once for each session. Who dialled by an address has read the code with the answer.
void announce_code(Host& host, Seat& seat);

// What a specialist calls himself, as his own program gives it: a text whose first line counts.
std::string first_line_as_name(std::string_view text);

}  // namespace qz::host
