// How much of what all tunnels of a session send may be on its way at once, and what of it got lost.
//
// It fills the road and makes others, such as the session's pictures and input, wait hardly longer.
#pragma once
#include <algorithm>
#include <deque>
#include <optional>

#include "base/clock.h"
#include "base/road_window.h"
#include "proto/tunnel.h"

namespace qz::tunnel {

class Flow {
public:
    struct Piece {
        std::uint32_t tunnel, seq;
    };

    std::size_t room() const {
        const auto window = window_.size() + scouts_;
        return window - std::min(window, under_way_);
    }
    // It leaves now. Gives its number.
    std::uint64_t sent(const Piece& piece, Instant now);
    void arrived(const std::vector<proto::tunnel::Numbers>& numbers, Instant now);
    // Finds what must have got lost with nothing after it: a relay loses only what a change of roads takes along. For a
    // clock of some 40 ms.
    void tick(bool road_loses, Instant now);

    void send_again(const Piece& piece) { lost_.push_back(piece); }
    std::optional<Piece> next_lost();

private:
    struct Sent {
        Piece piece;
        Instant at;
        std::size_t together;  // pieces that were on their way then
        bool settled = false;
    };
    void lose(Sent& sent);
    void forget_settled();

    std::deque<Sent> sent_;  // from the first one on that is not settled
    std::uint64_t first_ = 1;
    std::size_t under_way_ = 0;
    std::deque<Piece> lost_;

    RoadWindow window_{2048};
    Instant heard_;  // when something had last arrived
    int in_vain_ = 0;
    std::size_t scouts_ = 0;  // leave one by one while nothing comes back: the next finds the road when it is there
};

// Which pieces have come.
class Arrivals {
public:
    void note(std::uint64_t number);
    const std::vector<proto::tunnel::Numbers>& numbers() const { return numbers_; }

private:
    std::vector<proto::tunnel::Numbers> numbers_;  // the newest first
};

}  // namespace qz::tunnel
