// The start of a session, once its path is up, its end, and what this PC tells the peer about itself.
#pragma once
#include "host/host.h"

namespace qz::host {

void seat_opened(Host& host, Seat& seat, bool relayed = false);

// What a reaction of the seat's path came to (PathFollower::on_wire, PathSetup::report): opens the seat when the path
// has just come up, and tells of an error.
void on_path(Host& host, Seat& seat, const Result<link::PathOutcome>& outcome);

// For a session that this PC ends: tells the peer, over whatever road there is, and the server.
void say_goodbye(Host& host, Seat& seat);

// Host side; each does nothing while the peer can't be reached or may not know.
void publish_monitors(Host& host, Seat& seat);
void publish_move_sizes(Host& host);  // to all peers that want them, when they changed
void tell_mac(Seat& seat);            // by which the peer can switch this PC on later

}  // namespace qz::host
