#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <random>

#include "video/feedback.h"

namespace qz::auto_quality {
namespace {

using testing::AllOf;
using testing::Ge;
using testing::Le;

TEST(Ladder, ClimbsAndLeavesItsRungs) {
    Instant now{1h};
    Ladder ladder(now);
    struct Step {
        Clock::duration wait;
        std::uint64_t bitrate;
        Applied applied;
    };
    for (const auto& [wait, bitrate, applied] : {
             Step{100ms, 20'000'000, {33, 1920, 1080, 20'000'000}},
             Step{2s, 20'000'000, {16, 1920, 1080, 20'000'000}},
             Step{100ms, 19'000'000, {16, 1920, 1080, 20'000'000}},  // near enough
             Step{100ms, 500'000, {16, 1920, 1080, 500'000}},  // a short narrow place makes the picture no smaller
             Step{2s, 500'000, {66, 960, 540, 500'000}},
             Step{2s, 620'000, {66, 960, 540, 620'000}},  // too near to the limit of the next rung
             Step{100ms, 1'000'000'000, {66, 960, 540, 80'000'000}},
             Step{2s, 1'000'000'000, {16, 1920, 1080, 80'000'000}},
         }) {
        now += wait;
        ladder.climb(bitrate, now);
        EXPECT_EQ(ladder.applied(), applied) << bitrate;
    }
}

TEST(Ladder, AsksLessOfAPcThatIsTooSlow) {
    Instant now{1h};
    Ladder ladder(now);
    const auto live = [&](Clock::duration time, bool overloaded) {
        for (const auto end = now + time; now < end; now += 100ms) {
            ladder.note_load(overloaded, now);
            ladder.climb(20'000'000, now);
        }
        return ladder.applied().frame_ms;
    };
    EXPECT_EQ(live(10s, false), 16u);
    EXPECT_EQ(live(3s, true), 16u);
    EXPECT_EQ(live(4s, true), 33u);
    EXPECT_EQ(live(60s, true), 50u);
    EXPECT_EQ(live(4s, false), 50u);
    EXPECT_EQ(live(4s, false), 16u) << "it may have been slow for a moment";
    EXPECT_EQ(live(10s, true), 50u);
    EXPECT_EQ(live(9s, false), 50u);
    EXPECT_EQ(live(4s, false), 16u);
}

TEST(FeedQuality, ServesAllViewersOfAFeed) {
    const Applied fine{16, 1920, 1080, 6'000'000}, coarse{50, 1280, 720, 2'000'000}, slow{133, 480, 270, 400'000};
    const Viewer first{.applied = fine}, second{.applied = coarse}, third{.applied = slow};
    const Viewer fixed{.mode = 2, .applied = coarse}, relayed{.mode = 3, .applied = fine, .relayed = true};
    const auto quality = [](std::vector<Viewer> viewers) { return feed_quality(viewers); };
    EXPECT_EQ(quality({}).limits, std::nullopt);
    EXPECT_EQ(quality({first, second}).limits, coarse);
    EXPECT_EQ(quality({first, third, second}).limits, coarse) << "one slow viewer spoils it for all";
    EXPECT_EQ(quality({third}).limits, slow);
    const auto mixed = quality({relayed, first, fixed});
    EXPECT_EQ(mixed.mode, 2);
    EXPECT_EQ(mixed.limits, fine);
    EXPECT_EQ(mixed.bitrate_cap, 2'000'000u);
    EXPECT_FALSE(mixed.rich_picture);
    EXPECT_TRUE(quality({first, fixed}).rich_picture);
}

TEST(Feedback, AnswersAtMostTenTimesASecond) {
    const Instant now{1h};
    Feedback viewer(now);
    viewer.received = 77;
    EXPECT_EQ(viewer.response(5, now)->received, 77u);
    EXPECT_FALSE(viewer.response(6, now + 99ms));
    EXPECT_EQ(viewer.response(7, now + 100ms)->probe, 7u);
}

// A road with a rate, a delay, a queue and random loss, and pictures that take whatever they may. A viewer who missed
// one can't go on until a key frame has come, for which he asks once a second.
struct Line {
    std::uint64_t rate = 10'000'000;  // bit/s
    Clock::duration delay = 20ms, queue = 100ms;
    double loss = 0;       // share of the packets
    bool relayed = false;  // nothing gets lost, and probes overtake pictures
    double burst = 0;      // bytes that pass at once after a pause, as many providers let them
};
class Road : public Line {
public:
    explicit Road(const Line& line) : Line(line) { feedback_.set_lossy(!relayed); }
    double activity = 1;  // share of the bit rate that the pictures need

    struct Seen {
        Clock::duration frozen{};  // the longest time without a new picture
        std::uint64_t used = 0;    // percent of what the road carries
    };
    Seen run(Clock::duration time) {
        Seen seen;
        arrived_ = 0;
        for (const auto end = now_ + time; now_ < end; now_ += 1ms) {
            for (; !news_.empty() && news_.begin()->first <= now_; news_.erase(news_.begin())) news_.begin()->second();
            if (now_ >= next_picture_ && left_ == 0) encode();
            write();
            if (now_.time_since_epoch() / 1ms % 40 == 0) probe();
            seen.frozen = std::max(seen.frozen, elapsed(shown_at_, now_));
        }
        seen.used = arrived_ * 800'000 / rate / std::uint64_t(time / 1ms);
        return seen;
    }

private:
    static constexpr std::uint64_t packet = 1000;
    struct Picture {
        std::uint64_t number, size;
        bool key;
        std::uint64_t came = 0;
    };

    void encode() {
        probe();
        const auto& limits = feedback_.applied();
        const bool key = std::exchange(key_wanted_, false);
        left_ = std::uint64_t(limits.bitrate * (key ? 0.2 : activity * limits.frame_ms / 1000) / 8) + packet;
        written_from_ = now_ + (key ? 30ms : 10ms);  // encoding takes its time
        picture_ = std::make_shared<Picture>(++pictures_, left_, key);
        next_picture_ = now_ + std::chrono::milliseconds(limits.frame_ms);
    }
    void write() {  // as the video writer does
        if (now_ < written_from_) return;
        const auto time = Clock::duration(std::int64_t(packet * 8e9 / feedback_.video_pace()));
        if (now_ == written_from_) paced_ = std::min(paced_, now_ - 5ms);
        paced_ = std::max(paced_, now_ - std::clamp<Clock::duration>(30ms, 12 * time, 40 * time));
        while (left_ > 0 && paced_ <= now_) {
            const auto size = std::min(left_, packet);
            const bool begins = left_ == picture_->size;
            left_ -= size;
            paced_ += time;
            feedback_.sent(now_, size, picture_->key, begins);
            send(size, [this, size, picture = picture_] { see(*picture, size); });
            if (left_ == 0 || paced_ > now_) probe();
        }
    }
    void send(std::uint64_t size, std::function<void()> arrive) {
        const auto time = [&](double bytes) { return Clock::duration(std::int64_t(bytes * 8e9 / double(rate))); };
        const auto begin = std::max(now_ - time(burst), idle_from_);
        if (!relayed && begin - now_ > queue) return;
        idle_from_ = begin + time(double(size));
        if (std::uniform_real_distribution<>(0, 1)(random_) >= loss)
            news_.emplace(std::max(now_, idle_from_) + delay, std::move(arrive));
    }
    void see(Picture& picture, std::uint64_t size) {
        viewer_.received += size;
        arrived_ += size;
        picture.came += size;
        const bool follows = picture.key || picture.number <= shown_ + 1;
        if (follows && picture.number > shown_ && picture.came * 9 >= picture.size * 8) {  // parity mends the rest
            shown_ = picture.number;
            shown_at_ = now_;
        }
        if (follows || now_ < asked_ + 1s) return;
        asked_ = now_;
        news_.emplace(now_ + delay, [this] { key_wanted_ |= feedback_.key_frame_requested(now_); });
    }
    void probe() {
        const auto number = feedback_.tick(now_);
        if (!number) return;
        const auto arrive = [this, number = *number] {
            if (const auto reply = viewer_.response(number, now_))
                news_.emplace(now_ + delay, [this, reply] { key_wanted_ |= !feedback_.acknowledge(*reply, now_); });
        };
        if (relayed)
            news_.emplace(now_ + delay, arrive);
        else
            send(60, arrive);
    }

    Instant now_{1h};
    std::multimap<Instant, std::function<void()>> news_;  // what will happen
    std::mt19937 random_{1};
    Feedback feedback_{now_}, viewer_{now_};
    Instant next_picture_ = now_, written_from_ = now_, paced_ = now_, idle_from_ = now_, shown_at_ = now_, asked_{};
    std::shared_ptr<Picture> picture_;
    std::uint64_t pictures_ = 0, shown_ = 0, left_ = 0, arrived_ = 0;
    bool key_wanted_ = true;
};

TEST(Feedback, FindsWhatTheRoadCarriesAndNeverFreezes) {
    for (const auto& [line, frozen] : {
             std::pair<Line, Clock::duration>{{1'000'000'000, 1ms, 50ms}, 500ms},
             {{20'000'000, 30ms, 50ms}, 500ms},
             {{10'000'000, 20ms, 100ms}, 500ms},
             {{5'000'000, 20ms, 150ms}, 500ms},
             {{3'000'000, 40ms, 50ms}, 500ms},
             {{600'000, 40ms, 200ms}, 2s},
             {{10'000'000, 20ms, 100ms, 0.01}, 1s},
             {{20'000'000, 0ms, 50ms, 0, false, 64'000}, 500ms},
             {{10'000'000, 20ms, 100ms, 0, true}, 500ms},
             {{1'000'000, 20ms, 100ms, 0, true}, 1s},
         }) {
        Road road(line);
        EXPECT_LE(road.run(5s).frozen, frozen) << "at first, with " << line.rate;
        const auto seen = road.run(120s);
        EXPECT_LE(seen.frozen, frozen) << line.rate;
        const auto enough = std::min<std::uint64_t>(60, 2'000'000'000 / line.rate);
        EXPECT_THAT(seen.used, AllOf(Ge(enough), Le(100u))) << line.rate;
    }
}

// What small pictures prove there says nothing about a page.
TEST(Feedback, IsNotFooledByALineThatLetsBurstsPass) {
    for (const double burst : {32'000, 64'000, 128'000}) {
        Road road({.rate = 20'000'000, .delay = 0ms, .queue = 50ms, .burst = burst});
        road.run(5s);
        for (int page = 0; page < 10; ++page) {
            road.activity = 0.1;
            road.run(5s);
            road.activity = 1;
            EXPECT_LE(road.run(2s).frozen, 250ms) << page << " " << burst;
        }
    }
}

// Something else took all of it for a moment.
TEST(Feedback, TrustsAFastRoadAgainThatWasFullOnce) {
    Road road({.rate = 100'000'000, .delay = 1ms, .queue = 50ms});
    road.run(10s);
    road.rate = 5'000'000;
    road.run(2s);
    road.rate = 100'000'000;
    EXPECT_LE(road.run(60s).frozen, 500ms);
    EXPECT_GE(road.run(10s).used, 22u);
}

// The next page after a still screen must not overrun the road.
TEST(Feedback, DoesNotForgetTheRoadWhileThePictureIsStill) {
    Road road({.rate = 5'000'000});
    road.run(5s);
    for (int page = 0; page < 10; ++page) {
        road.activity = 0;
        road.run(20s);
        road.activity = 1;
        EXPECT_LE(road.run(3s).frozen, 500ms) << page;
    }
}

TEST(Feedback, FollowsTheRoadWithinTwoSeconds) {
    for (const bool relayed : {false, true}) {
        Road road({.rate = 20'000'000, .delay = 30ms, .queue = 50ms, .relayed = relayed});
        road.run(10s);
        road.rate = 3'000'000;
        EXPECT_LE(road.run(2s).frozen, 1s);
        EXPECT_GE(road.run(5s).used, 60u);
        road.rate = 20'000'000;
        road.run(2s);
        EXPECT_GE(road.run(5s).used, 60u);
    }
}

TEST(Feedback, ComesBackWithTheRoad) {
    for (const std::uint64_t left : {2'000u, 20'000u, 200'000u}) {
        Road road({});
        road.run(10s);
        road.rate = left;
        road.run(10s);
        road.rate = 10'000'000;
        road.run(5s);
        EXPECT_GE(road.run(10s).used, 60u) << left;
    }
}

}  // namespace
}  // namespace qz::auto_quality
