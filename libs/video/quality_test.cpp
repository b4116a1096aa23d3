#include <gmock/gmock.h>

#include <deque>

#include "video/feedback.h"

namespace qz::auto_quality {
namespace {

TEST(AutoQuality, ClimbsAndLeavesTheLadder) {
    struct Case {
        int rung;
        std::uint64_t target, on_rung;
        std::optional<std::uint64_t> rtt;
        int settled;
    };
    for (const auto& [rung, target, on_rung, rtt, settled] : {
             Case{0, 500'000, 0, {}, 4},  // down at once, all the way
             Case{3, 3'400'000, 9'999, {}, 3},
             Case{3, 3'400'000, 10'000, {}, 2},
             Case{3, 3'300'000, 10'000, {}, 3},
             Case{3, 3'400'000, 1'000, 15, 2},
             Case{5, 7'000'000, 1'000, 15, 1},  // a fast link skips rungs
             Case{5, 8'000'000, 1'000, 15, 0},
             Case{5, 8'000'000, 10'000, 16, 4},
         }) {
        AutoQuality quality{.target = target, .rung = rung, .base_rtt = rtt, .on_rung = on_rung};
        quality.settle_rung();
        EXPECT_EQ(quality.rung, settled) << rung << " at " << target;
    }
    AutoQuality overloaded{.target = 20'000'000, .rung = 2, .floor = 3};
    overloaded.settle_rung();
    EXPECT_EQ(overloaded.rung, 3);
}

TEST(AutoQuality, LosesAFifthForEveryFourSecondsOfSilence) {
    AutoQuality quality{.target = 1'000'000};
    for (const auto& [silence, target] :
         {std::pair{3s, 1'000'000u}, {2s, 800'000u}, {4s, 640'000u}, {8s, 409'600u}, {60s, 327'680u}}) {
        quality.report_silence(silence);
        EXPECT_EQ(quality.target, target);
    }
}

TEST(AutoQuality, ServesAllViewersOfAFeed) {
    const Applied fine{16, 1920, 1080, 6'000'000}, coarse{50, 1280, 720, 700'000}, slow{133, 1920, 1080, 900'000};
    const Viewer first{.applied = fine}, second{.applied = coarse}, third{.applied = slow};
    const Viewer fixed{.mode = 2, .capacity = 4'000'000, .path_up = true}, relayed{.mode = 3, .relayed = true};
    const auto quality = [](std::vector<Viewer> viewers) { return feed_quality(viewers); };
    EXPECT_EQ(quality({}).limits, std::nullopt);
    EXPECT_EQ(quality({first, second}).limits, coarse);
    EXPECT_EQ(quality({first, second, third}).limits, (Applied{133, 1280, 720, 700'000}));
    EXPECT_EQ(quality({relayed, first, fixed}).mode, 2);
    EXPECT_EQ(quality({relayed, first, fixed}).limits, fine);

    EXPECT_FALSE(encoder_budget({}).rich_picture);
    const std::vector direct{first, fixed}, all{first, fixed, relayed};
    EXPECT_TRUE(encoder_budget(direct).rich_picture);
    EXPECT_EQ(encoder_budget(direct).bitrate_cap, 3'000'000u);
    EXPECT_FALSE(encoder_budget(all).rich_picture);
}

class Probing : public testing::Test {
protected:
    // Sends `offered` bytes, waits for the next probe and answers it after `rtt`.
    std::optional<Change> window(std::uint64_t offered, std::uint64_t delivered, Clock::duration rtt = 30ms) {
        feedback.offered += offered;
        received += delivered;
        for (;; now += 10ms)
            if (const auto probe = feedback.tick(now)) {
                now += rtt;
                return feedback.acknowledge({*probe, received}, now);
            }
    }

    Instant now{1h};
    Feedback feedback{now};
    std::uint64_t received = 0;
};

TEST_F(Probing, IgnoresAnswersThatTellNothing) {
    const auto first = feedback.tick(now);
    ASSERT_TRUE(first);
    EXPECT_FALSE(feedback.tick(now + 240ms));
    EXPECT_FALSE(feedback.acknowledge({*first + 1, 0}, now));
    EXPECT_FALSE(feedback.acknowledge({*first, 0}, now + 4s + 1ms));  // too late
    EXPECT_FALSE(window(0, 1000));                                    // the baseline
    EXPECT_TRUE(window(10'000, 10'000));
    received -= 500;
    EXPECT_FALSE(window(10'000, 0));  // a count that went back
}

TEST_F(Probing, AsksForAKeyFrameAndLessAfterALongQueue) {
    window(0, 0);
    feedback.queue_ms = 400;
    const auto change = window(90'000, 90'000);
    EXPECT_TRUE(change->key_frame_wanted);
    EXPECT_LT(change->applied.bitrate, 500'000u);
    EXPECT_EQ(feedback.queue_ms, 0u);
}

TEST_F(Probing, PacesTheWriterByMode) {
    EXPECT_EQ(feedback.video_pace(), 8'000'000u);  // the first picture may not wait
    feedback.offered = 200'000;
    EXPECT_EQ(feedback.video_pace(), 1'050'000u);
    for (const auto& [mode, pace] : {std::pair{1, 14'138'181u}, {2, 6'126'544u}, {3, 10'139'904u}, {7, 1'050'000u}}) {
        feedback.set_mode(std::uint8_t(mode), now);
        EXPECT_EQ(feedback.video_pace(), pace) << mode;
    }
}

TEST_F(Probing, AnswersAtMostTenTimesASecond) {
    feedback.received = 77;
    EXPECT_EQ(feedback.response(5, now)->received, 77u);
    EXPECT_FALSE(feedback.response(6, now + 99ms));
    EXPECT_EQ(feedback.response(7, now + 100ms)->probe, 7u);
}

TEST_F(Probing, LowersThePictureOfAnOverloadedPc) {
    window(0, 0);
    feedback.overloaded = true;
    for (int i = 0; i < 20; ++i) window(60'000, 60'000);
    EXPECT_EQ(feedback.applied().width, 960u);
    feedback.overloaded = false;
    for (int i = 0; i < 200; ++i) window(feedback.applied().bitrate / 8, feedback.applied().bitrate / 8);
    EXPECT_GE(feedback.applied().width, 1280u);
}

// A road that carries so many bytes a second, with a queue before it, and a screen that fills whatever it may.
class Road {
public:
    std::uint64_t rate = 1'000'000;  // bytes a second
    Clock::duration delay = 20ms;    // one way
    double activity = 1;             // share of the bit rate that the picture needs

    // The bit rate used meanwhile, in percent of what the road carries.
    std::uint64_t run(Clock::duration time) {
        std::uint64_t used = 0;
        for (const auto end = now_ + time; now_ < end; now_ += 10ms) {
            const auto frame = std::uint64_t(feedback.applied().bitrate * activity / 800);
            if (writer_ <= 2 * frame) {  // no more is encoded while so much waits
                writer_ += frame;
            }
            const auto sent = std::min<std::uint64_t>(writer_, feedback.video_pace() / 800);
            writer_ -= sent;
            feedback.offered += sent;
            feedback.queue_ms = std::max(feedback.queue_ms, std::uint32_t(writer_ * 8000 / feedback.video_pace()));
            queued_ += sent;
            const auto carried = std::min(queued_, rate / 100);
            queued_ -= carried;
            arrived_ += carried;
            // Over a relay probes don't wait behind pictures.
            if (const auto probe = feedback.tick(now_)) answers_.push_back({now_ + 2 * delay, {*probe, arrived_}});
            while (!answers_.empty() && answers_.front().first <= now_) {
                feedback.acknowledge(answers_.front().second, now_);
                answers_.pop_front();
            }
            used += feedback.applied().bitrate / 8;
        }
        return used * 100 / (rate * std::uint64_t(time / 10ms));
    }

private:
    Instant now_{1h};

public:
    Feedback feedback{now_};

private:
    std::uint64_t writer_ = 0, queued_ = 0, arrived_ = 0;
    std::deque<std::pair<Instant, Reply>> answers_;
};

TEST(Feedback, FindsWhatTheRoadCarries) {
    for (const std::uint64_t rate : {100'000u, 400'000u, 1'500'000u}) {
        const auto fits = testing::AllOf(testing::Ge(45u), testing::Le(110u));
        Road road;
        road.rate = rate;
        road.run(30s);
        EXPECT_THAT(road.run(60s), fits) << rate;
        road.rate = rate / 3;
        road.run(10s);
        EXPECT_THAT(road.run(30s), fits) << rate;
        road.rate = rate;
        road.run(120s);
        EXPECT_THAT(road.run(60s), fits) << rate;
    }
}

// A whole key frame at once would get lost on a narrow direct road, and so would the next one.
TEST(Feedback, KeepsFixedModesToWhatTheRoadCarried) {
    Road road;
    road.rate = 400'000;
    road.run(60s);
    road.feedback.direct = true;
    road.feedback.set_mode(1, Instant(2h));
    const Viewer viewer{.mode = 1, .capacity = road.feedback.capacity(), .path_up = true};
    EXPECT_GT(road.feedback.video_pace(), *encoder_budget({&viewer, 1}).bitrate_cap) << "pictures would pile up";
    EXPECT_LT(road.feedback.video_pace(), *viewer.capacity);
}

TEST(Feedback, ComesBackWithTheRoad) {
    for (const std::uint64_t left : {200u, 2'000u, 20'000u}) {
        Road road;
        road.rate = 500'000;
        road.run(60s);
        road.rate = left;
        road.run(10s);
        road.rate = 500'000;
        road.run(30s);
        EXPECT_GE(road.run(60s), 45u) << left;
    }
}

}  // namespace
}  // namespace qz::auto_quality
