#include "base/road_window.h"

#include <algorithm>
#include <utility>

namespace qz {

constexpr Clock::duration most_allowed = 20ms, least_allowed = 3ms;  // that others may wait for these
constexpr auto shortest_round = 50ms;                                // unless it is starting
constexpr int calm_rounds = 6;

void RoadWindow::measured(std::size_t pieces, Instant sent, std::size_t together, Instant now) {
    if (starting_ && free_) size_ = std::min(size_ + double(pieces), most_);
    last_ = elapsed(sent, now);
    empty_ = std::min(empty_, last_);
    free_ = last_ < empty_ + wait_allowed_ / 2 && double(together) >= size_ / 2;
    if (last_ < round_.best && (!looks_ || together <= least)) round_.best = last_, round_.together = together;
    const auto time = now - round_.began;
    if (round_.together && time >= std::max<Clock::duration>(last_, starting_ ? 0ms : shortest_round))
        return adapt(now);
    if (looks_ && time >= 4 * last_ + shortest_round) look_later();  // much got lost that has to go again first
}

void RoadWindow::look_later() {
    looks_ = false;
    full_ = 0;
}

// As much as keeps the wait on the road at what is allowed.
void RoadWindow::adapt(Instant now) {
    const auto [began, best, together, arrived, lost] = std::exchange(round_, {.began = now});
    const auto wait = best - empty_;
    if (looks_) {
        look_later();
        empty_ = best;
        starting_ = wait > wait_allowed_ / 2;
        return;
    }
    const bool crowded = lost > 4 && lost * 8 > arrived;  // single losses say nothing about the road's width
    const double fits = double(together) * (double((empty_ + wait_allowed_).count()) / double(best.count()));
    starting_ = starting_ && wait < wait_allowed_ / 2 && !crowded;
    if (crowded) {  // the road holds less than others may wait for
        wait_allowed_ = std::clamp(wait * 3 / 4, least_allowed, most_allowed);
        size_ *= 0.8;
    } else {
        wait_allowed_ = std::min(wait_allowed_ + wait_allowed_ / (wait < wait_allowed_ / 2 ? 8 : 64), most_allowed);
        if (wait > wait_allowed_)
            size_ = std::min(size_, fits);
        else if (!starting_)
            size_ = std::max(size_, std::min(std::max(fits, double(together + 1)), size_ * 1.25));
    }
    size_ = std::clamp(size_, least, most_);

    full_ = wait < wait_allowed_ / 2 || crowded ? size_ : std::max(full_, size_);
    calm_ = wait < wait_allowed_ / 4 && double(together) >= size_ / 2 && !crowded ? calm_ + 1 : 0;
    if (calm_ == calm_rounds) starting_ = true;
    looks_ = wait > wait_allowed_ && size_ <= std::max(least, full_ / 2);
}

void RoadWindow::begin_anew() {
    const auto last = last_;
    *this = RoadWindow(std::size_t(most_));
    last_ = last;
}

}  // namespace qz
