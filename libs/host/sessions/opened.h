// The start of a session, once its path is up, its end, and what this PC tells the peer about itself.
#pragma once
#include "host/host.h"

namespace qz::host {

// For a path that the control server's pushes lead.
link::PathSetup path_setup(Host& host, bool is_initiator, std::function<void(Result<link::PathOutcome>)> report);
// A seat with such a path: to the PC that this one has dialled, or for one that dials it.
std::unique_ptr<Seat> open_seat(Host& host, std::string session, std::optional<std::string> outgoing_to = {});

// Where the seat of an incoming session is or can be. When the line is full, somebody has to go (Seats::gives_way);
// null when nobody does.
// `known`: the device that calls was let in before.
SeatPtr* place_in_line(Host& host, const std::string& session, bool known);
// The incoming seat of the session, opened when there is none yet; null without a place.
Seat* ensure_in(Host& host, const std::string& session, bool known = false);

// The specialist's end of a session that the server gives this user with the PC that he dialled; without a number he
// has an invitation. Fails with the text for him.
Result<Seat*> open_visit(Host& host, const proto::wire::SessionOpened& session, const std::string& number,
                         std::uint32_t user, std::string specialist_name);
// For one that nobody here wants: ends it, unless that would end a running one.
void decline(Host& host, const std::string& session);
// What that PC wants of the specialist, as it or the server says.
void begin_visit(Seat& seat, bool by_password, bool asks_person = false);
// At the most that a user may have, one whose PC has gone makes room for his next.
void make_room_for_visit(Host& host, std::uint32_t user);
// To a specialist who dials a PC again, which he has this session with, or only calls yet (null).
void tell_dialled(Host& host, std::uint32_t user, const Seat* seat);

void seat_opened(Host& host, Seat& seat, bool relayed = false);
void tell_road(Host& host, const Seat& seat);

// What a reaction of the seat's path came to (PathFollower::on_wire, PathSetup::report): opens the seat when the path
// has just come up, and tells of an error.
void on_path(Host& host, Seat& seat, const Result<link::PathOutcome>& outcome);

// For a session that this PC ends: tells the peer, over whatever road there is, and the server.
void say_goodbye(Host& host, Seat& seat);
// Forgets the session of this PC's specialist.
void drop_outgoing(Host& host, std::string session);
// What the session showed last must not appear after its end.
void drop_pictures(Host& host, const About& about);

// Host side; each does nothing while the peer can't be reached or may not know.
void publish_monitors(Host& host, Seat& seat);
void tell_changed_monitors(Host& host);  // to all peers
void publish_window_frame(Host& host);   // to all peers that want them, when they changed
void tell_mac(Seat& seat);               // by which the peer can switch this PC on later

}  // namespace qz::host
