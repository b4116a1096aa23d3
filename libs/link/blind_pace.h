// How fast a direct road takes long rows of messages that nobody acknowledges.
//
// Behind every few messages goes a question; as many may be open at once as the road answers without delay. A line that
// begins to queue, or loses some, gets fewer.
#pragma once
#include <deque>
#include <optional>

#include "base/clock.h"

namespace qz::link {

class BlindPace {
public:
    std::size_t room(Instant now);  // messages that may go now
    // One went out. Gives the token of the question to send behind it, if one is due.
    std::optional<std::uint64_t> sent(Instant now);
    // False when the answer is none of these.
    bool answered(std::uint64_t token, Instant now);
    double loss() const { return loss_; }  // share of the questions, of late

private:
    void note_loss(bool lost);

    struct Question {
        std::uint64_t token;
        Instant asked;
    };
    std::deque<Question> open_;
    std::uint64_t last_token_ = 0;
    Instant last_sent_{};
    std::size_t since_question_ = 0, most_open_ = 1;
    Instant fewer_since_{};
    std::optional<Clock::duration> shortest_;  // round trip of this row of messages
    double loss_ = 0.01;
    Clock::duration wait_ = std::chrono::milliseconds(600);
};

}  // namespace qz::link
