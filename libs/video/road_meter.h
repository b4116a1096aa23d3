// What the road to a viewer carries.
//
// The viewer answers a probe with the number of video bytes that came before it. Behind a burst the answer is late by
// the time that the burst spent in the queue before the narrowest part of the road. So each answer proves a rate: the
// bytes that got through, over the time since they were sent and what the answer was late.
//
// - An answer in time: the road carries at least so much. The estimate rises to it at once.
// - A late one, or one that tells of many lost bytes: the road is full, and this is all that it carries. The estimate
//   goes down to the best of the last few: a single one may also be late because a PC was busy.
// - Many providers let a burst pass and then hold the line to its rate. So what few bytes prove counts up to a point;
//   beyond, it takes more than a burst.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <deque>
#include <optional>

#include "base/clock.h"

namespace qz::auto_quality {

class RoadMeter {
public:
    // Whether the road loses what it can't carry, and probes wait behind the pictures. A relay keeps all that it gets,
    // and lets probes overtake pictures.
    bool loses = true;

    // Video bytes that left, in order.
    void sent(Instant at, std::uint64_t bytes);

    struct Probe {
        Instant at;
        std::uint64_t sent;     // bytes before it
        Clock::duration quiet;  // since the last of them
    };
    Probe probe(Instant now) const { return {now, sent_, elapsed(last_sent_, now)}; }
    // False: much got lost since the answer before.
    bool answered(const Probe& probe, std::uint64_t received, Instant now);
    // Key frames get lost, whatever the answers say: the rate falls to one of so many parts.
    void overrun(unsigned parts);
    void lost_picture(Instant now) {
        found_end_ = true;
        filled_since_ = now;
    }
    // Nothing is sent for a while. What the road carries is still known then.
    void rest();

    std::uint64_t rate() const { return std::min(rate_, lasting()); }  // bit/s
    // For a single picture: the queue has room for what is too much of it.
    std::uint64_t short_rate() const {
        return std::min(rate_, std::max(lasting(), lasted_ * (found_end_ ? 3 : 4) / 2));
    }
    bool full() const { return full_rate_ && rate_ < 2 * *full_rate_; }  // no more was ever carried
    Clock::duration queue() const { return queue_; }                     // how late the last answer was
    // Without any queue; nothing before the first answer.
    std::optional<Clock::duration> round_trip() const;

private:
    struct Sent {
        Instant at;
        std::uint64_t before;
    };
    struct Answer {
        Probe probe;
        std::uint64_t received;
        Instant at;
    };
    void note_round_trip(Clock::duration time, bool quiet, Instant now);
    void set_rate(std::uint64_t rate);
    std::uint64_t lasting() const;

    std::uint64_t sent_ = 0;
    Instant last_sent_;
    std::deque<Sent> recent_;  // since the last answered probe
    std::optional<Answer> last_;
    std::optional<std::int64_t> least_missing_;

    // The shortest round trips of this period and of the one before. A period without a pause between pictures goes
    // on: all its answers may have waited behind them.
    std::array<std::optional<Clock::duration>, 2> shortest_;
    Instant period_began_;
    bool any_quiet_ = false;
    Clock::duration queue_{};

    std::uint64_t rate_ = 3'000'000;  // any home line carries that
    std::deque<std::uint64_t> full_rates_;
    std::optional<std::uint64_t> full_rate_;  // what the road carried when it was full last
    std::deque<Answer> answers_;              // of the last second
    bool found_end_ = false;                  // it has been full, or lost a picture
    Instant filled_since_;                    // pictures take all that they may, and there is no trouble
    bool bold_ = false;                       // that has been so for long
    std::uint64_t lasted_ = 0;                // the rate of so many bytes that no burst explains them
};

}  // namespace qz::auto_quality
