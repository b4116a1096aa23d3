// How much of what a file or all tunnels of a session send may be on its way at once, and what of it got lost. Each
// sending has a number; three later ones that arrive before it show that it is lost.
//
// It fills the road and makes others, such as the session's pictures and input, wait hardly longer.
#pragma once
#include <algorithm>
#include <deque>
#include <optional>
#include <set>
#include <vector>

#include "base/clock.h"
#include "base/road_window.h"

namespace qz {

struct Numbers {
    std::uint64_t first, last;
};

class Flow {
public:
    struct Piece {
        std::uint32_t of, seq;  // a tunnel or a file, and the place in it
        auto operator<=>(const Piece&) const = default;
    };

    explicit Flow(std::size_t most = 2048) : window_(most) {}

    std::size_t room() const {
        const auto under_way = under_way_ - unnamed_;
        return under_way < window_.size() ? window_.size() - under_way : scout_;
    }
    // How many may leave in that time, if they are not to leave all at once.
    std::size_t share(Clock::duration time) const {
        return 2 + 2 * window_.size() * std::size_t(time.count()) /
                       std::size_t(std::max<Clock::duration>(window_.last(), std::chrono::milliseconds(1)).count());
    }
    // It leaves now. Gives its number. `again`: it left before, and the receiver tells pieces, not numbers.
    std::uint64_t sent(const Piece& piece, Instant now, bool again = false);
    // `fill_gap`: with the first of them all can be named that had come behind it.
    void arrived(const std::vector<Numbers>& numbers, Instant now, bool fill_gap = false);
    // One of those under way has. Which one is told later.
    void arrived_unnamed();
    // ... or never, by an older receiver: all that is known is that this one has not arrived.
    void missing(std::uint64_t number, Instant now);
    // Finds what must have got lost with nothing after it: a relay loses only what a change of roads takes along. For a
    // clock of some 40 ms.
    void tick(bool road_loses, Instant now);

    void send_again(const Piece& piece) { lost_.insert(piece); }
    std::optional<Piece> next_lost();

private:
    struct Sent {
        Piece piece;
        Instant at;
        std::size_t together;  // pieces that were on their way then
        bool again;
        bool settled = false;
    };
    void lose(Sent& sent, bool in_silence = false);
    void forget_settled();

    std::deque<Sent> sent_;  // from the first one on that is not settled
    std::uint64_t first_ = 1;
    std::size_t under_way_ = 0;
    std::size_t unnamed_ = 0;  // so many of these have arrived
    std::set<Piece> lost_;     // the first ones of a file go first: its receiver waits for them

    RoadWindow window_;
    Instant heard_;      // when something had last arrived
    Instant sure_from_;  // until then may arrive what was given up in silence
    int in_vain_ = 0;
    bool scout_ = false;  // one more may leave, though nothing comes back: it finds the road when it is there
};

// Which pieces have come.
class Arrivals {
public:
    void note(std::uint64_t number);
    const std::vector<Numbers>& numbers() const { return numbers_; }

private:
    std::vector<Numbers> numbers_;  // the newest first
};

}  // namespace qz
