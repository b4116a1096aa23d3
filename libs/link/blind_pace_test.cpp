#include "link/blind_pace.h"

#include <gtest/gtest.h>

using namespace qz;
using namespace qz::link;

namespace {

constexpr auto round_trip = 40ms, queue = 100ms, step = 5ms;

// A line that carries a message in `each`, and drops what would wait longer than its queue holds.
struct Line {
    Clock::duration each;
    BlindPace pace{};
    Instant now = Clock::now(), free = now;
    std::deque<std::pair<Instant, std::uint64_t>> answers{};
    int carried = 0, dropped = 0;

    void pass(Clock::duration time, bool answering = true) {
        for (const auto end = now + time; now < end; now += step) {
            for (; !answers.empty() && answers.front().first <= now; answers.pop_front())
                pace.answered(answers.front().second, now);
            for (auto room = std::min<std::size_t>(pace.room(now), 32); room; --room) {
                const auto question = pace.sent(now);
                if (free > now + queue) {
                    ++dropped;
                    continue;
                }
                free = std::max(free, now) + each;
                ++carried;
                if (question && answering) answers.emplace_back(free + round_trip, *question);
            }
        }
    }
};

TEST(BlindPace, FillsALineAndNotItsQueue) {
    for (const auto each : {3400us, 500us, 200us}) {  // 3, 20 and 50 Mbit/s
        Line line{each};
        line.pass(5s);
        EXPECT_GT(line.carried * each, 4s) << each.count();
        EXPECT_EQ(line.dropped, 0) << each.count();
    }
}

TEST(BlindPace, GoesOnCarefullyWithoutAnswers) {
    Line line{500us};
    line.pass(1s);
    line.answers.clear();
    const auto before = line.carried;
    line.pass(5s, false);
    EXPECT_GT(line.carried, before);
    EXPECT_LT(line.carried, before + 500);
    EXPECT_FALSE(line.pace.answered(0, line.now));
}

}  // namespace
