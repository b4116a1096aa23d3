#include "base/road_window.h"

#include <algorithm>

namespace qz {

constexpr Clock::duration most_allowed = 20ms, least_allowed = 3ms;  // that others may wait for these

void RoadWindow::adapt(Clock::duration best, std::size_t together, Clock::duration empty, bool crowded) {
    const auto wait = best - empty;
    const double fits = double(together) * (double((empty + wait_allowed).count()) / double(best.count()));
    starting = starting && wait < wait_allowed / 2 && !crowded;
    if (crowded) {  // the road holds less than others may wait for
        wait_allowed = std::clamp(wait * 3 / 4, least_allowed, most_allowed);
        size *= 0.8;
    } else {
        wait_allowed = std::min(wait_allowed + wait_allowed / (wait < wait_allowed / 2 ? 8 : 64), most_allowed);
        if (wait > wait_allowed)
            size = std::min(size, fits);
        else if (!starting)
            size = std::max(size, std::min(fits, size * 1.25));
    }
    size = std::clamp(size, least, most);
}

}  // namespace qz
