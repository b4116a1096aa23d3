// How many pieces may be on their way at once: the congestion window of a flow. It follows from how long they queue on
// the road, so that they fill it and yet delay others, such as a session's pictures and input, by 20 ms at most.
#pragma once
#include <cstddef>

#include "base/clock.h"

namespace qz {

class RoadWindow {
public:
    explicit RoadWindow(std::size_t most) : most_(double(most)) {}

    std::size_t size() const { return std::size_t(looks_ ? least : size_); }
    Clock::duration last() const { return last_; }  // the round trip that was measured last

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
    bool starting_ = true;  // it grows fast until a queue begins
    bool free_ = true;      // no queue when something last arrived, though half the window or more was under way
    Clock::duration wait_allowed_ = std::chrono::milliseconds(20);
    Clock::duration last_ = std::chrono::milliseconds(200);
    Clock::duration empty_ = std::chrono::hours(1);  // the round trip without a queue

    // Half the window should leave half the queue. Where it doesn't, the queue is made by others, or the road itself
    // has become longer. To find out, hardly anything is sent for a moment, and the round trip is measured anew.
    double full_ = 0;     // the largest window since the queue was last short
    bool looks_ = false;  // hardly anything is sent now, to find that out

    int calm_ = 0;  // rounds without a queue, though the window was in use

    // Ends when what was sent next has arrived.
    struct Round {
        Instant began;
        Clock::duration best = std::chrono::hours(1);
        std::size_t together = 0, arrived = 0, lost = 0;
    } round_;
};

}  // namespace qz
