// How many pieces may be on their way at once: they fill the road and make others, such as a session's pictures and
// input, wait hardly longer.
#pragma once
#include <cstddef>

#include "base/clock.h"

namespace qz {

class RoadWindow {
public:
    explicit RoadWindow(std::size_t most) : most_(double(most)) {}

    std::size_t size() const { return std::size_t(looks_ ? least : size_); }
    Clock::duration last() const { return last_; }  // time there and back, as it was measured last

    void arrived(std::size_t pieces) { round_.arrived += pieces; }
    // The newest of these pieces left at `sent`, as the last of those that were on their way `together`.
    void measured(std::size_t pieces, Instant sent, std::size_t together, Instant now);
    void lost(std::size_t pieces) { round_.lost += pieces; }
    // After the road was away: it may be another one.
    void begin_anew();

private:
    void adapt(Instant now);
    void look_later();

    static constexpr double least = 4;
    double most_, size_ = 16;
    bool starting_ = true;  // it grows until somebody would wait
    bool free_ = true;      // nobody did when something last arrived, though as much as may be was on its way
    Clock::duration wait_allowed_ = std::chrono::milliseconds(20);
    Clock::duration last_ = std::chrono::milliseconds(200);
    Clock::duration empty_ = std::chrono::hours(1);  // time there and back when nobody waits

    // Half of these would make others wait half as long, unless the road is full of theirs or has become longer. With
    // hardly anything of this under way it shows how long it is.
    double full_ = 0;  // the largest size since others last waited hardly
    bool looks_ = false;

    int calm_ = 0;  // rounds in which nobody waited, though all that may leave did

    // Ends when what was sent next has arrived.
    struct Round {
        Instant began;
        Clock::duration best = std::chrono::hours(1);
        std::size_t together = 0, arrived = 0, lost = 0;
    } round_;
};

}  // namespace qz
