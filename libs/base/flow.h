// The pieces of a file, or of all tunnels of a session, that are on their way: how many may be at once (road_window.h),
// and which got lost and have to go again. Each sending has a number; three later ones that arrive before it show that
// it is lost.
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
    // How many may leave within `time`, so that they don't leave all at once.
    std::size_t share(Clock::duration time) const {
        return 2 + 2 * window_.size() * std::size_t(time.count()) /
                       std::size_t(std::max<Clock::duration>(window_.last(), std::chrono::milliseconds(1)).count());
    }
    // A piece leaves now. Gives the number of this sending. `again`: it left before, and the receiver names pieces, not
    // sendings.
    std::uint64_t sent(const Piece& piece, Instant now, bool again = false);
    // `fill_gap`: the first of these had been missing, and the others came before it.
    void arrived(const std::vector<Numbers>& numbers, Instant now, bool fill_gap = false);
    // One of those under way has arrived; the receiver tells later which one.
    void arrived_unnamed();
    // This one has not arrived. An older receiver tells no more than that.
    void missing(std::uint64_t number, Instant now);
    // Takes for lost what nobody has answered for too long. `road_loses`: false for a relay, which loses only what a
    // change of roads takes along. For a clock of some 40 ms.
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
    std::size_t unnamed_ = 0;  // so many of these have arrived, but the receiver has yet to tell which
    std::set<Piece> lost_;     // the first ones of a file go first: its receiver waits for them

    RoadWindow window_;
    Instant heard_;       // when something had last arrived
    Instant sure_from_;   // until then what was given up in a silence may still arrive
    int in_vain_ = 0;     // how often in a row everything under way was given up
    bool scout_ = false;  // nothing comes back, yet one piece may leave: it finds the road when that is there again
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
