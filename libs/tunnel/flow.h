// How much of what all tunnels of a session send may be on its way at once, and what of it got lost.
//
// It fills the road and makes others, such as the session's pictures and input, wait hardly longer.
#pragma once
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
        return window_.size > double(under_way_) ? std::size_t(window_.size - double(under_way_)) : 0;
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
    static constexpr double first_window = 32;  // pieces
    struct Sent {
        Piece piece;
        Instant at;
        std::size_t together;  // pieces that were on their way then
        bool settled = false;
    };
    void lose(Sent& sent);
    void forget_settled();
    void adapt();

    std::deque<Sent> sent_;  // from the first one on that is not settled
    std::uint64_t first_ = 1;
    std::size_t under_way_ = 0;
    std::deque<Piece> lost_;

    RoadWindow window_{.size = first_window, .least = 8, .most = 2048};
    std::optional<Clock::duration> shortest_;  // time there and back when nobody waits
    Clock::duration last_ = std::chrono::milliseconds(200);
    int in_vain_ = 0;
    int starved_ = 0, calm_ = 0;  // rounds

    // Since the round began, which ends when what was sent next has arrived
    struct Round {
        std::uint64_t end = 1;
        Clock::duration best = Clock::duration::max();
        std::size_t together = 0, arrived = 0, lost = 0;
    } round_;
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
