// What waits for the decode thread of a seat. It is kept short: rather than show old pictures, everything goes and
// the next key frame starts anew.
#pragma once
#include <deque>
#include <optional>
#include <variant>

#include "base/clock.h"
#include "video/moved_areas.h"

namespace qz::picture {

using DecodeJob = std::variant<proto::VideoFrame, MovedAreas>;

class DecodeQueue {
public:
    // True when anything was thrown away, the job itself included: a key frame is needed.
    bool admit(DecodeJob job, Instant now);
    // Throws everything away and waits for a key frame.
    void flush();

    bool idle() const { return !reset_ && jobs_.empty(); }
    bool empty() const { return jobs_.empty(); }
    struct Next {
        std::optional<DecodeJob> job;
        Clock::duration waited{};
        bool outdated = false;   // a newer frame waits behind it, and another one was shown just before
        std::size_t behind = 0;  // jobs that wait behind it
        bool reset = false;      // forget the stream first
        bool late = false;       // the jobs had waited too long and were thrown away
    };
    Next take(Instant now);

    // Grows with each flush. What was taken under an earlier one must not be shown any more.
    std::uint64_t generation() const { return generation_; }

private:
    struct Waiting {
        Instant since;
        DecodeJob job;
    };

    bool late(Instant now) const;

    std::deque<Waiting> jobs_;
    Instant shown_at_;
    std::uint64_t generation_ = 0;
    bool reset_ = true, need_key_ = true;
    bool skipped_ = false;  // the last job
};

}  // namespace qz::picture
