#include "host/seats.h"

namespace qz::host {

bool OutSeats::push(SeatPtr seat) {
    drop(seat->session);
    if (seats_.size() == most) return false;
    seats_.push_back(std::move(seat));
    return true;
}

void OutSeats::drop(std::string_view session) {
    drop_if([&](const Seat& seat) { return seat.session == session; });
}

Seat* OutSeats::by_id(std::string_view session) {
    for (auto& seat : seats_)
        if (seat->session == session) return seat.get();
    return nullptr;
}

Seat* OutSeats::first() {
    if (auto* seat = by_id(focus_)) return seat;
    return seats_.empty() ? nullptr : seats_.front().get();
}

Seat* Seats::by_session(std::string_view session) {
    for (auto& seat : incoming)
        if (seat && seat->session == session) return seat.get();
    return outgoing.by_id(session);
}

Seat* Seats::by_serial(std::uint64_t serial) {
    Seat* found = nullptr;
    each([&](Seat& seat) {
        if (seat.serial == serial) found = &seat;
    });
    return found;
}

SeatPtr* Seats::place_for(std::string_view session) {
    for (auto& seat : incoming)
        if (seat && seat->session == session) return &seat;
    for (auto& seat : incoming)
        if (!seat) return &seat;
    return nullptr;
}

}  // namespace qz::host
