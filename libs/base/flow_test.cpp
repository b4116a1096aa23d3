#include "base/flow.h"

#include <gmock/gmock.h>
#include <queue>
#include <random>

using namespace qz;

namespace {

// A line with a rate, a way there and back, a queue and random loss, and somebody who always has more to send.
struct Line {
    double mbit;
    Clock::duration way, queue;
    double loss = 0;
    double uneven = 0;  // ms that a piece takes longer, on average
};
struct Carried {
    double share;          // of what the line carries
    Clock::duration wait;  // in the queue, on average
    double dropped;        // share of what was sent
    int again;             // pieces that were sent another time
    int sent;
};

struct Sender {
    Flow flow;
    Arrivals arrivals;
    Instant now = Clock::now(), free = now;
    struct Under {
        Instant arrives;
        std::uint64_t number;
    };
    std::queue<Under> there;
    std::queue<std::pair<Instant, std::vector<Numbers>>> back;

    Carried carry(const Line& line, Clock::duration time);
};

Carried Sender::carry(const Line& line, Clock::duration time) {
    constexpr auto step = 100us;
    const auto piece = std::chrono::nanoseconds(std::int64_t(1275 * 8 * 1000 / line.mbit));
    std::minstd_rand random(1);
    free = std::max(free, now);
    Clock::duration waits{};
    double sent = 0, dropped = 0, arrived = 0;
    int again = 0;
    auto ticked = now;
    for (const auto end = now + time; now < end; now += step) {
        bool news = false;
        for (; !there.empty() && there.front().arrives <= now; there.pop(), news = true, ++arrived)
            arrivals.note(there.front().number);
        if (news) back.push({now + line.way, arrivals.numbers()});
        for (; !back.empty() && back.front().first <= now; back.pop()) flow.arrived(back.front().second, now);
        if (now - ticked >= 40ms) flow.tick(true, ticked = now);
        while (flow.room()) {
            const auto lost = flow.next_lost();
            again += lost.has_value();
            const auto number = flow.sent(lost.value_or(Flow::Piece{1, 0}), now);
            free = std::max(free, now);
            ++sent;
            if (free - now > line.queue || std::bernoulli_distribution(line.loss)(random)) {
                ++dropped;
                continue;
            }
            waits += free - now;
            free += piece;
            const auto longer = line.uneven ? std::exponential_distribution(1 / line.uneven)(random) : 0;
            there.push({free + line.way + std::chrono::microseconds(int(longer * 1000)), number});
        }
    }
    return {arrived * (double(piece.count()) / double(time.count())),
            waits / std::max<std::int64_t>(1, std::int64_t(sent)), dropped / sent, again, int(sent)};
}

TEST(Flow, FillsEachLineAndLetsOthersWaitHardlyLonger) {
    const std::pair<const char*, Line> cases[] = {
        {"slow", {1, 30ms, 200ms}},        {"usual", {20, 30ms, 50ms}}, {"lossy", {10, 20ms, 100ms, 0.05}},
        {"short queue", {50, 10ms, 10ms}}, {"far", {100, 75ms, 50ms}},
    };
    for (const auto& [name, line] : cases) {
        const auto carried = Sender().carry(line, 10s);
        EXPECT_GT(carried.share, 0.85) << name;
        EXPECT_LT(carried.wait, 25ms) << name;
        EXPECT_LT(carried.dropped, line.loss + 0.03) << name;
    }
}

TEST(Flow, FollowsARoadThatChanges) {
    Sender sender;
    const Line line{20, 30ms, 50ms};
    sender.carry(line, 2s);
    sender.carry({20, 30ms, 50ms, 1}, 10s);
    EXPECT_GT(sender.carry(line, 2s).share, 0.85) << "after it was away";
    sender.carry({3, 30ms, 50ms}, 4s);
    EXPECT_GT(sender.carry(line, 2s).share, 0.75) << "wide again";
    sender.carry({20, 90ms, 50ms}, 2s);
    EXPECT_GT(sender.carry({20, 90ms, 50ms}, 2s).share, 0.85) << "longer";
}

// By as little as the queue of a narrower road would be.
TEST(Flow, NoticesARoadThatHasBecomeALittleLonger) {
    for (const auto longer : {12ms, 15ms, 30ms}) {
        Sender sender;
        sender.carry({40, 500us, 100ms}, 2s);
        sender.carry({40, 500us + longer, 100ms}, 1s);
        const auto carried = sender.carry({40, 500us + longer, 100ms}, 1s);
        EXPECT_GT(carried.share, 0.9) << longer / 1ms;
        EXPECT_LT(carried.wait, 25ms) << longer / 1ms;
    }
}

// Others then wait about as long as they may, now a little longer and now less.
TEST(Flow, NoticesALongerRoadOnWhichPiecesTakeUnevenly) {
    for (const auto longer : {9ms, 10ms, 11ms, 13ms, 30ms}) {
        Sender sender;
        sender.carry({40, 10ms, 100ms, 0, 1}, 2s);
        sender.carry({40, 10ms + longer, 100ms, 0, 1}, 2s);
        EXPECT_GT(sender.carry({40, 10ms + longer, 100ms, 0, 1}, 3s).share, 0.75) << longer / 1ms;
    }
}

// A slow road becomes fast and longer: what a few pieces may grow by is less than another piece.
TEST(Flow, GrowsFromAFewPieces) {
    const std::pair<Line, Clock::duration> cases[] = {
        {{1, 500us, 200ms}, 30ms}, {{4, 2ms, 200ms}, 12ms}, {{4, 5ms, 200ms}, 15ms}};
    for (const auto& [slow, longer] : cases) {
        Sender sender;
        sender.carry(slow, 5s);
        sender.carry({20, longer, 50ms}, 10s);
        EXPECT_GT(sender.carry({20, longer, 50ms}, 5s).share, 0.75) << longer / 1ms;
    }
}

TEST(Flow, OnlyLooksForARoadThatStaysAway) {
    Sender sender;
    const Line line{20, 30ms, 50ms};
    sender.carry(line, 2s);
    EXPECT_LT(sender.carry({20, 30ms, 50ms, 1}, 60s).sent, 5000);
    EXPECT_LT(sender.carry(line, 1s).dropped, 0.05) << "when it is back";
}

TEST(Flow, SendsNothingAgainThatMayStillWaitOnASlowRoad) {
    for (const double mbit : {0.1, 0.3}) EXPECT_EQ(Sender().carry({mbit, 30ms, 3s}, 20s).again, 0) << mbit;
}

}  // namespace
