#include "link/video_writer.h"

#include <gtest/gtest.h>

#include "proto/video.h"
#include "support/run.h"

using namespace qz;
using namespace qz::link;

namespace {

struct VideoWriterTest : testing::Test {
    Loop loop;
    std::vector<std::size_t> written;  // sizes of the packets
    bool blocked = false, broken = false;
    Signal unblocked{loop};
    int wakes = 0;
    VideoWriter writer{loop, VideoWriter::Road::relay, [this](ByteView packet) { return write(packet.size()); }};

    VideoWriterTest() {
        writer.set_wake([this] { ++wakes; });
    }

    Task<Result<>> write(std::size_t size) {
        while (blocked) co_await unblocked.wait();
        if (broken) co_return fail("оборвано");
        written.push_back(size);
        co_return Result<>();
    }
    void unblock() {
        blocked = false;
        unblocked.raise();
        settle();
    }
    void settle() {
        loop.restart();
        loop.poll();
    }
    void pass(Clock::duration time) {
        advance_clock(time);
        wake_timers(loop);
        settle();
    }
    // A picture of `size` bytes, cut as always.
    VideoWriter::Sent send(std::size_t size, bool key) {
        Bytes blob;
        EXPECT_TRUE(proto::video_chunks_blob({1, 0, 640, 480, key}, Bytes(size), blob));
        return send(blob, key);
    }
    VideoWriter::Sent send(ByteView blob, bool key) {
        return writer.send(blob, key, [](proto::Channel, ByteView payload, Bytes& datagram) {
            datagram.assign(payload.begin(), payload.end());
            return true;
        });
    }
    void start() {
        EXPECT_TRUE(send(100, true).taken);
        settle();
        EXPECT_FALSE(writer.figures().need_key);
        written.clear();
    }
};

TEST_F(VideoWriterTest, BeginsWithAKeyFrameAndItsParity) {
    EXPECT_FALSE(send(100, false).taken);
    const auto sent = send(900 * 16 + 1, true);
    EXPECT_TRUE(sent.taken && sent.need_key);
    EXPECT_EQ(writer.figures().queued_frames, 1u);
    settle();
    EXPECT_EQ(written.size(), 20u);  // 17 chunks in 3 groups
    EXPECT_TRUE(writer.figures().last_key);
    const auto next = send(100, false);
    EXPECT_TRUE(next.taken && !next.need_key);
}

TEST_F(VideoWriterTest, TakesTwoPicturesAndDropsAllWithTheThird) {
    start();
    blocked = true;
    EXPECT_TRUE(send(100, false).taken);
    settle();
    EXPECT_TRUE(send(100, false).taken);
    EXPECT_FALSE(send(100, true).taken);  // a key frame that has no room harms nobody
    EXPECT_EQ(writer.figures().queued_frames, 2u);
    EXPECT_FALSE(send(100, false).taken);
    EXPECT_EQ(writer.figures().queued_frames, 1u);  // the one being written
    EXPECT_TRUE(writer.figures().need_key);
    unblock();
    EXPECT_EQ(written.size(), 1u);
    EXPECT_FALSE(send(100, false).taken);
    start();
}

TEST_F(VideoWriterTest, AKeyFrameOvertakenByARecoveryDoesNotCount) {
    blocked = true;
    EXPECT_TRUE(send(100, true).taken);
    settle();
    EXPECT_FALSE(send(100, false).taken);
    unblock();
    EXPECT_EQ(written.size(), 2u);  // with its parity
    EXPECT_TRUE(writer.figures().need_key);
}

TEST_F(VideoWriterTest, DropsWhatHasBecomeOld) {
    start();
    blocked = true;
    EXPECT_TRUE(send(100, false).taken);
    settle();
    EXPECT_TRUE(send(100, false).taken);
    pass(399ms);
    EXPECT_GE(writer.figures().oldest_pending_age, 399ms);
    pass(1ms);
    unblock();
    EXPECT_EQ(written.size(), 1u);
    EXPECT_TRUE(writer.figures().need_key);
}

TEST_F(VideoWriterTest, RefusesPicturesThatBreakTheLimits) {
    const auto blob_of = [](std::size_t chunks, std::size_t size) {
        Bytes blob;
        for (; chunks; --chunks) {
            append_le(blob, std::uint32_t(size));
            blob.resize(blob.size() + size);
        }
        return blob;
    };
    for (const auto& [chunks, size] : {std::pair(0, 0), {1, 0}, {1, 1366}, {1025, 1}, {1024, 1366}}) {
        start();
        EXPECT_FALSE(send(blob_of(chunks, size), false).taken) << chunks << " " << size;
        EXPECT_TRUE(writer.figures().need_key);
    }
    start();
    EXPECT_TRUE(send(blob_of(1024, 1365), false).taken);
}

TEST_F(VideoWriterTest, KeepsToThePaceAfterAShortBurst) {
    start();
    writer.set_pace(8'000'000);  // 1000 bytes a millisecond
    pass(1s);
    EXPECT_TRUE(send(900 * 1000, false).taken);
    settle();
    const auto burst = written.size();
    EXPECT_GT(burst, 30u);   // 30 ms of credit and 5 ms of slack
    EXPECT_LT(burst, 200u);  // and the time that a busy machine takes for this
    for (int i = 0; i < 8; ++i) pass(10ms);
    EXPECT_GT(written.size(), burst + 70);
    EXPECT_LT(written.size(), burst + 280);
}

TEST_F(VideoWriterTest, GivesUpAPictureThatTheRoadCannotCarryAnyMore) {
    start();
    writer.set_pace(8'000'000);
    EXPECT_TRUE(send(900 * 400, true).taken);
    settle();
    const auto burst = written.size();
    writer.set_pace(200'000);
    pass(20ms);
    EXPECT_LE(written.size(), burst + 30);
    EXPECT_EQ(writer.figures().queued_frames, 0u);
    EXPECT_FALSE(send(100, false).taken);
    EXPECT_TRUE(send(100, true).taken);
}

TEST_F(VideoWriterTest, StartsOverWithAKeyFrame) {
    start();
    writer.set_pace(8'000'000);
    EXPECT_TRUE(send(900 * 400, false).taken);
    settle();
    EXPECT_TRUE(send(100, false).taken);
    const auto burst = written.size();
    writer.start_over();
    EXPECT_TRUE(writer.take_progress()->need_key);
    EXPECT_FALSE(send(100, false).taken);
    writer.take_progress();
    EXPECT_TRUE(send(100, true).taken) << "it need not wait for the pause to end";
    pass(20ms);
    EXPECT_EQ(written.size(), burst + 2) << "with its parity";
    EXPECT_FALSE(writer.take_progress()->need_key) << "it would be made twice";
    EXPECT_EQ(writer.figures().queued_frames, 0u);
    EXPECT_EQ(writer.figures().queued_bytes, 0u);
}

TEST_F(VideoWriterTest, RepeatsSmallPicturesOnARoughRoad) {
    VideoWriter direct(loop, VideoWriter::Road::direct, [this](ByteView packet) { return write(packet.size()); });
    const auto packets = [&](std::size_t size, bool rough) {
        Bytes blob;
        EXPECT_TRUE(proto::video_chunks_blob({1, 0, 640, 480, true}, Bytes(size), blob));
        written.clear();
        direct.set_rough(rough);
        EXPECT_TRUE(direct
                        .send(blob, true,
                              [](proto::Channel, ByteView payload, Bytes& datagram) {
                                  datagram.assign(payload.begin(), payload.end());
                                  return true;
                              })
                        .taken);
        settle();
        pass(4ms);
        return written.size();
    };
    EXPECT_EQ(packets(900 * 5, false), 6u);   // with parity
    EXPECT_EQ(packets(900 * 5, true), 12u);   // with two, and all once more
    EXPECT_EQ(packets(900 * 16, true), 20u);  // with two for each group
}

TEST_F(VideoWriterTest, EndsWithTheFirstFailure) {
    start();
    broken = true;
    EXPECT_TRUE(send(2000, false).taken);
    settle();
    EXPECT_TRUE(writer.figures().failed);
    EXPECT_EQ(writer.figures().queued_frames, 0u);
    broken = false;
    EXPECT_FALSE(send(100, true).taken);
}

TEST_F(VideoWriterTest, TellsItsProgressOnce) {
    start();
    EXPECT_GT(wakes, 0);
    EXPECT_EQ(writer.take_progress()->packets_since_take, 2u);
    EXPECT_FALSE(writer.take_progress());
    EXPECT_TRUE(send(2000, false).taken);
    settle();
    const auto progress = writer.take_progress();
    EXPECT_EQ(progress->packets_since_take, 3u);
    EXPECT_FALSE(progress->last_key);
}

}  // namespace
