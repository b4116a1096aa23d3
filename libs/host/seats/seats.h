// All sessions of this PC: those that others open to it, and a list of those that it opens.
#pragma once
#include <algorithm>
#include <array>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "host/seats/seat.h"

namespace qz::host {

using SeatPtr = std::unique_ptr<Seat>;

// Three peers may work here. Whoever still owes the password, or waits for the person's answer, takes none of these
// places: he stands in line.
inline constexpr std::size_t most_at_work = 3, most_in_line = 16;

// Goes through the places that are taken.
class SeatIterator {
public:
    using value_type = Seat;
    using difference_type = std::ptrdiff_t;

    explicit SeatIterator(std::span<const SeatPtr> places) : places_(places) { skip_free(); }
    Seat& operator*() const { return *places_.front(); }
    SeatIterator& operator++() {
        places_ = places_.subspan(1);
        skip_free();
        return *this;
    }
    void operator++(int) { ++*this; }
    bool operator==(std::default_sentinel_t) const { return places_.empty(); }

private:
    void skip_free() {
        while (!places_.empty() && !places_.front()) places_ = places_.subspan(1);
    }
    std::span<const SeatPtr> places_;
};

class InSeats {
public:
    auto& operator[](this auto& seats, std::size_t place) { return seats.places_[place]; }

    Seat* by_id(std::string_view session) const;
    // The place that holds the session or a free one; null when all hold other sessions.
    SeatPtr* place_for(std::string_view session);

    SeatIterator begin() const { return SeatIterator(places_); }
    std::default_sentinel_t end() const { return {}; }
    // True when there were any.
    template <class F>
    bool drop_if(F gone) {
        bool any = false;
        for (auto& seat : places_)
            if (seat && gone(*seat)) any = true, seat.reset();
        return any;
    }

private:
    std::array<SeatPtr, most_at_work + most_in_line> places_;
};

class OutSeats {
public:
    static constexpr std::ptrdiff_t most = 4;  // of each user

    bool full(std::optional<std::uint32_t> user) const;
    // Replaces a seat of the same session; false, and the seat is dropped, when its user has four others.
    bool push(SeatPtr seat);
    void drop(std::string_view session);

    Seat* by_id(std::string_view session) const;
    // The session that this user looks at, else his oldest; without a user the oldest of all.
    Seat* first(std::optional<std::uint32_t> user = {}) const;
    void focus(std::uint32_t user, std::string session) { focus_[user] = std::move(session); }

    SeatIterator begin() const { return SeatIterator(seats_); }
    std::default_sentinel_t end() const { return {}; }
    bool empty() const { return seats_.empty(); }
    template <class F>
    void drop_if(F gone) {
        std::erase_if(seats_, [&](const SeatPtr& seat) { return gone(*seat); });
    }

private:
    std::vector<SeatPtr> seats_;                  // oldest first
    std::map<std::uint32_t, std::string> focus_;  // the session that each user has chosen
};

struct Seats {
    InSeats incoming;
    OutSeats outgoing;

    Seat* by_session(std::string_view session) const;  // incoming ones first
    Seat* by_serial(std::uint64_t serial) const;
    bool all_at_work() const;  // nobody else can be let in
    // Who makes room for somebody new when the line is full: whoever has the lowest claim to his place, unless even he
    // stands above a newcomer; null then. `known`: the newcomer was let in before.
    Seat* gives_way(bool known) const;
    // Who makes room for a guest who is let in while three are inside: one that is gone, of the same device first.
    Seat* leaves_for(const Seat& guest) const;

    // Incoming sessions whose guests are let in.
    std::vector<std::string> live_ids() const;
    bool sound_wanted() const;  // by a peer that may hear this PC
    bool any_incoming(auto Seat::* fact) const { return std::ranges::any_of(incoming, fact); }

    template <class F>
    void each(F visit) const {
        for (auto& seat : incoming) visit(seat);
        for (auto& seat : outgoing) visit(seat);
    }
};

}  // namespace qz::host
