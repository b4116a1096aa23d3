#include "host/seats/seats.h"

#include <algorithm>
#include <tuple>

namespace qz::host {

namespace {

// To a place in line.
enum class Claim {
    unheard,   // he hasn't shown that he hears us
    stranger,  // he has shown nothing else, or tries several passwords at once
    judged,    // his password is being compared
    known,     // he was let in before
    kept,      // he is inside, has shown the right password, or the person reads his question
};

Seat* find(const auto& seats, std::string_view session) {
    for (auto& seat : seats)
        if (seat.session == session) return &seat;
    return nullptr;
}

}  // namespace

Seat* InSeats::by_id(std::string_view session) const { return find(*this, session); }

SeatPtr* InSeats::place_for(std::string_view session) {
    for (auto& seat : places_)
        if (seat && seat->session == session) return &seat;
    for (auto& seat : places_)
        if (!seat) return &seat;
    return nullptr;
}

bool OutSeats::full(std::optional<std::uint32_t> user) const {
    return std::ranges::count(*this, user, &Seat::user) >= most;
}

bool OutSeats::push(SeatPtr seat) {
    drop(seat->session);
    if (full(seat->user)) return false;
    seats_.push_back(std::move(seat));
    return true;
}

void OutSeats::drop(std::string_view session) {
    drop_if([&](const Seat& seat) { return seat.session == session; });
}

Seat* OutSeats::by_id(std::string_view session) const { return find(*this, session); }

Seat* OutSeats::first(std::optional<std::uint32_t> user) const {
    const auto is_theirs = [&](const Seat& seat) { return !user || !seat.user || seat.user == user; };
    if (const auto chosen = user ? focus_.find(*user) : focus_.end(); chosen != focus_.end())
        if (auto* seat = by_id(chosen->second); seat && is_theirs(*seat)) return seat;
    const auto found = std::ranges::find_if(*this, is_theirs);
    return found == end() ? nullptr : &*found;
}

Seat* Seats::by_session(std::string_view session) const {
    auto* seat = incoming.by_id(session);
    return seat ? seat : outgoing.by_id(session);
}

Seat* Seats::by_serial(std::uint64_t serial) const {
    Seat* found = nullptr;
    each([&](Seat& seat) {
        if (seat.serial == serial) found = &seat;
    });
    return found;
}

bool Seats::all_at_work() const {
    const auto works = [](const Seat& seat) { return seat.let_in() && !seat.gone(); };
    return std::ranges::count_if(incoming, works) >= std::ptrdiff_t(most_at_work);
}

Seat* Seats::leaves_for(const Seat& guest) const {
    if (std::ranges::count_if(incoming, &Seat::let_in) < std::ptrdiff_t(most_at_work)) return nullptr;
    const auto order = [&](const Seat& seat) { return std::pair(seat.device() != guest.device(), seat.last_heard); };
    Seat* first = nullptr;
    for (auto& seat : incoming)
        if (seat.let_in() && seat.gone() && (!first || order(seat) < order(*first))) first = &seat;
    return first;
}

Seat* Seats::gives_way(bool known) const {
    std::map<std::string_view, int> in_line;
    std::map<bool, int> of_network;
    const Seat* on_screen = nullptr;
    for (const auto& seat : incoming) {
        const auto& guest = seat.guest;
        if (guest.stage == Guest::inside) continue;
        ++in_line[guest.requester];
        ++of_network[seat.lan.has_value()];
        if (guest.stage == Guest::asks_person && (!on_screen || guest.asked_at < on_screen->guest.asked_at))
            on_screen = &seat;
    }
    const auto claim = [&](const Seat& seat) {
        const auto& guest = seat.guest;
        if (guest.stage == Guest::inside || guest.stage == Guest::owes_code || &seat == on_screen) return Claim::kept;
        if (seat.unheard()) return Claim::unheard;
        if (guest.known) return Claim::known;
        return guest.judged && in_line[guest.requester] == 1 ? Claim::judged : Claim::stranger;
    };
    // Of equal claims, from the network or the server, wherever more have come from, the oldest of whoever has most.
    const auto order = [&](const Seat& seat) {
        return std::tuple(claim(seat), -of_network[seat.lan.has_value()], -in_line[seat.guest.requester],
                          seat.opened_at, seat.serial);
    };
    const auto newcomer = known ? Claim::known : Claim::stranger;
    Seat* first = nullptr;
    for (auto& seat : incoming)
        if (claim(seat) <= newcomer && (!first || order(seat) < order(*first))) first = &seat;
    return first;
}

std::vector<std::string> Seats::live_ids() const {
    std::vector<std::string> ids;
    for (const auto& seat : incoming)
        if (seat.let_in()) ids.push_back(seat.session);
    return ids;
}

bool Seats::sound_wanted() const {
    return std::ranges::any_of(incoming, [](const Seat& seat) { return seat.watched() && seat.sound_wanted; });
}

}  // namespace qz::host
