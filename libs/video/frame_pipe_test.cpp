#include "video/frame_pipe.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <condition_variable>
#include <mutex>

#include "platform/processes.h"
#include "proto/compact.h"
#include "support/decoder.h"
#include "support/picture.h"
#include "video/decode_pace.h"
#include "video/decode_queue.h"
#include "video/decoder_process.h"
#include "video/live_encoder.h"

namespace qz::picture {
using test::Bgr, test::distance, test::test_picture;
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr Bgr red{30, 40, 200}, blue{220, 60, 20};

proto::VideoFrame frame_of(std::uint32_t au, bool key, Size size = {64, 64}, Bytes data = {1}) {
    proto::VideoFrame frame;
    frame.header = {au, 0, size.width, size.height, key};
    frame.data = std::move(data);
    return frame;
}

TEST(DecodeQueue, WaitsForAKeyFrameAndThrowsAwayABacklog) {
    const Instant start{1h};
    DecodeQueue queue;
    EXPECT_TRUE(queue.admit(frame_of(1, false), start));
    EXPECT_TRUE(queue.admit(MovedAreas{}, start));
    for (std::uint32_t au = 2; au <= 7; ++au) EXPECT_FALSE(queue.admit(frame_of(au, au == 2), start)) << au;
    EXPECT_TRUE(queue.admit(frame_of(8, false), start));  // the seventh: all are gone
    EXPECT_TRUE(queue.admit(frame_of(9, false), start));
    EXPECT_FALSE(queue.admit(frame_of(10, true), start));

    EXPECT_FALSE(queue.admit(MovedAreas{}, start));
    auto next = queue.take(start + 249'999'999ns);
    EXPECT_TRUE(next.job && next.reset && !next.outdated && !next.late);
    EXPECT_FALSE(queue.admit(frame_of(11, false), start));
    EXPECT_TRUE(queue.take(start).outdated);
    EXPECT_FALSE(queue.admit(frame_of(12, false), start + 249'999'999ns));
    EXPECT_TRUE(queue.admit(frame_of(13, true), start + 250ms));  // that one stays
    const auto generation = queue.generation();
    next = queue.take(start + 500ms);
    EXPECT_TRUE(!next.job && next.reset && next.late);
    EXPECT_GT(queue.generation(), generation);
}

TEST(DecodeQueue, MovesNothingInAPictureThatWasNotShown) {
    DecodeQueue queue;
    Instant now{1h};
    queue.admit(frame_of(1, true), now);
    EXPECT_FALSE(queue.take(now).outdated);
    now += 95ms;
    queue.admit(frame_of(2, false), now);
    queue.admit(MovedAreas{.base = 2}, now);
    queue.admit(MovedAreas{.base = 2, .sequence = 1}, now);
    queue.admit(frame_of(3, false), now);
    for (const bool outdated : {true, true, true, false}) {
        EXPECT_EQ(queue.take(now).outdated, outdated);
        now += 8ms;
    }
}

// Pictures every 33 ms, unless the viewer asks for fewer; he hears of them, and is heard, 20 ms later.
struct Watching {
    Instant now{1h};
    int shown = 0, keys = 0;

    void run(Clock::duration time, Clock::duration decoding) {
        shown = keys = 0;
        for (const auto end = now + time; now < end; now += 1ms) {
            if (now >= due_) {
                const bool key = std::exchange(key_wanted_, false);
                keys += key;
                due_ = now + std::max(33ms, std::chrono::milliseconds(asked_ms_));
                coming_.emplace_back(now + 20ms, frame_of(++au_, key));
            }
            if (!coming_.empty() && coming_.front().first <= now) {
                key_wanted_ |= queue_.admit(std::move(coming_.front().second), now);
                coming_.pop_front();
                asked_ms_ = std::exchange(said_ms_, pace_.picture_ms());
            }
            if (now < free_at_ || queue_.idle()) continue;
            const auto next = queue_.take(now);
            key_wanted_ |= next.late;
            if (next.job || next.late) pace_.waited(next.waited, next.behind);
            if (!next.job) continue;
            const auto took = std::get<proto::VideoFrame>(*next.job).header.key ? 3 * decoding : decoding;
            pace_.took(took);
            free_at_ = now + took;
            shown += !next.outdated;
        }
    }

private:
    DecodeQueue queue_;
    DecodePace pace_;
    std::deque<std::pair<Instant, proto::VideoFrame>> coming_;
    Instant due_ = now, free_at_ = now;
    std::uint32_t au_ = 0, said_ms_ = 0, asked_ms_ = 0;
    bool key_wanted_ = true;
};

TEST(DecodePace, GivesASlowViewerWhatHeCanDecode) {
    for (const int ms : {50, 66, 100, 200}) {
        Watching viewer;
        viewer.run(2s, 8ms);
        EXPECT_GE(viewer.shown, 55);
        viewer.run(3s, std::chrono::milliseconds(ms));
        viewer.run(10s, std::chrono::milliseconds(ms));
        EXPECT_GE(viewer.shown, 10'000 / ms * 3 / 4) << ms;
        EXPECT_EQ(viewer.keys, 0) << ms;
        viewer.run(2s, 8ms);
        viewer.run(1s, 8ms);
        EXPECT_GE(viewer.shown, 28) << "slow for a moment: " << ms;
    }
}

TEST(MovedAreas, ReadsOnlyMovesNearThePicture) {
    const auto read = [](const Bytes& list, bool key = false, std::uint16_t count = 0) {
        return read_moves({{7, 0, 100, 50, key}, 3, count, list});
    };
    // One move from (0, 10) to (0, -1), 100 x 40; numbers are zigzag.
    const Bytes one{1, 0, 20, 0, 1, 200, 1, 80};
    const auto areas = read(one);
    ASSERT_TRUE(areas);
    EXPECT_EQ(areas->base, 7u);
    EXPECT_EQ(areas->sequence, 3);
    EXPECT_EQ(areas->moves[0].to_y, -1);
    EXPECT_EQ(areas->moves[0].width, 100);
    EXPECT_FALSE(read(one, true));
    EXPECT_FALSE(read(one, false, 1));
    EXPECT_FALSE(read({0}));
    EXPECT_FALSE(read({1, 0, 20, 0, 1, 202, 1, 80}));      // wider than the picture
    EXPECT_FALSE(read({1, 0, 20, 0, 1, 200, 1, 0}));       // no height
    EXPECT_FALSE(read({1, 0, 200, 1, 0, 1, 200, 1, 80}));  // starts two heights below
    EXPECT_FALSE(read(proto::pack(std::vector<Move>(33, {0, 0, 0, 0, 1, 1}))));
}

TEST(MovedAreas, CopyAsThroughATemporaryPicture) {
    const Size size{8, 6};
    Bytes bgra(size.bgra_bytes()), nv12(size.yuv_bytes());
    for (std::size_t i = 0; i < bgra.size(); ++i) bgra[i] = std::uint8_t(i / 4);
    for (std::size_t i = 0; i < nv12.size(); ++i) nv12[i] = std::uint8_t(i);
    // Down by one, up by two, sideways, over the upper left corner, and nothing at all.
    for (const Move move : {Move{0, 0, 0, 1, 8, 5}, Move{0, 2, 0, 0, 8, 4}, Move{0, 0, 3, 0, 5, 6},
                            Move{-1, -2, 1, 2, 4, 4}, Move{2, 2, -1, -1, 3, 3}, Move{0, 0, 8, 0, 4, 4}}) {
        const MovedAreas areas{1, 0, size, {move}};
        auto moved = bgra, expected = bgra;
        move_bgra(moved, areas);
        std::size_t copied = 0;
        for (int y = 0; y < move.height; ++y)
            for (int x = 0; x < move.width; ++x) {
                const int from_x = move.from_x + x, from_y = move.from_y + y, to_x = move.to_x + x,
                          to_y = move.to_y + y;
                const auto inside = [&](int x, int y) { return x >= 0 && y >= 0 && x < 8 && y < 6; };
                if (!inside(from_x, from_y) || !inside(to_x, to_y)) continue;
                std::copy_n(&bgra[(from_y * 8 + from_x) * 4], 4, &expected[(to_y * 8 + to_x) * 4]);
                ++copied;
            }
        EXPECT_EQ(moved, expected) << move.to_x << "," << move.to_y;

        const auto patches = moved_patches(moved, areas);
        ASSERT_EQ(patches.size(), copied ? 1u : 0u);
        if (!copied) continue;
        const auto& patch = patches[0];
        EXPECT_EQ(patch.bgra.size(), copied * 4);
        EXPECT_EQ(patch.bgra[0], moved[(patch.y * 8 + patch.x) * 4]);
    }
    EXPECT_THAT(moved_patches(bgra, {1, 0, size, {{0, 0, 0, 1, 8, 5}, {0, 0, 0, 1, 8, 5}}}), IsEmpty())
        << "together more than the picture";
    move_nv12(nv12, {1, 0, size, {{0, 0, 2, 2, 4, 2}}});
    EXPECT_THAT(std::vector(&nv12[16], &nv12[24]), ElementsAre(16, 17, 0, 1, 2, 3, 22, 23));
    EXPECT_THAT(std::vector(&nv12[56], &nv12[64]), ElementsAre(56, 57, 48, 49, 50, 51, 62, 63));
}

// A peer that sends its screen, and a program that watches.
class Showing : public testing::Test {
protected:
    static constexpr Size size{320, 240};

    proto::VideoFrame encode(Bgr colour, bool key = false) {
        now += 33ms;
        const auto bgra = test_picture(size, colour);
        Bytes unit;
        const auto sent = encoder.encode_into(bgra, size, key, all_rows, now, unit).value();
        return frame_of(++au, sent.key, size, std::move(unit));
    }

    // Time goes back behind each frame, so that none gets too old however busy the machine is.
    bool show(proto::VideoFrame frame) { return unaged(pipe.show(std::move(frame))); }
    bool show_moves(const MovedAreas& areas) { return unaged(pipe.show_moves(areas)); }
    static bool unaged(bool key_wanted) {
        advance_clock(-1h);
        return key_wanted;
    }

    // The next picture; nothing when none comes while everything given to the pipe is worked off.
    std::optional<ShownPicture> next() {
        std::unique_lock lock(mutex);
        changed.wait_for(lock, 5s, [this] { return !shown.empty(); });
        if (shown.empty()) return std::nullopt;
        auto picture = std::move(shown.front());
        shown.erase(shown.begin());
        return picture;
    }
    int off(Bgr colour) {
        const auto picture = next();
        return picture && picture->bgra ? distance(*picture->bgra, size, colour) : 1000;
    }

    LiveEncoder encoder;
    Instant now{1h};
    std::uint32_t au = 0;

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<ShownPicture> shown;
    std::vector<NoPicture> not_shown;
    Wanted wanted{.bgra = true};
    std::mutex busy;  // holds the decode thread before it decodes
    FramePipe pipe{{[this] {
                        std::scoped_lock lock(busy, mutex);
                        return wanted;
                    },
                    [this](const ShownPicture& picture) {
                        std::lock_guard lock(mutex);
                        shown.push_back(picture);
                        changed.notify_one();
                    },
                    [this](NoPicture why) {
                        std::lock_guard lock(mutex);
                        not_shown.push_back(why);
                        changed.notify_one();
                    }}};
};

TEST_F(Showing, ShowsFramesFromTheFirstKeyFrameOn) {
    auto key = encode(red), second = encode(red), third = encode(red);
    EXPECT_TRUE(show(std::move(second)));
    EXPECT_FALSE(show(std::move(key)));
    EXPECT_LE(off(red), 40);
    EXPECT_FALSE(show(std::move(third)));  // a gap: the thread finds out
    while (!show(encode(red))) std::this_thread::yield();
    show(encode(blue, true));
    EXPECT_LE(off(blue), 40);
}

TEST(DecoderProcess, PaintsEachSizeInTheSameMemory) {
    DecoderProcess process;
    test::Decoder decoder;
    std::uint32_t au = 0;
    for (const auto& [size, colour] :
         {std::pair(Size{320, 240}, red), {Size{640, 362}, blue}, {Size{64, 48}, red}, {Size{320, 240}, blue}}) {
        Bytes unit;
        ASSERT_TRUE(LiveEncoder().encode_into(test_picture(size, colour), size, true, all_rows, Instant(1h), unit));
        constexpr Wanted both{.bgra = true, .nv12 = true};
        const auto painted = process.decode({++au, 0, size.width, size.height, true}, unit, both).value().value();
        const auto expected = decoder.decode(au, size, true, unit, both).value().value();
        EXPECT_TRUE(std::ranges::equal(*painted.bgra, *expected.bgra)) << size.width;
        EXPECT_TRUE(std::ranges::equal(*painted.nv12, *expected.nv12)) << size.width;
    }
}

void signal_decoder(int number) {
    for (const auto& process : platform::processes())
        if (process.parent == std::uint32_t(getpid())) kill(pid_t(process.id), number);
}

// The peer may send what ends the process that decodes: once is no matter, more often it has to wait.
TEST_F(Showing, GoesOnWithAnotherProcess) {
    // A key frame may still have been for the process that ended: then the next one is shown.
    const auto shows = [&](Bgr colour) {
        for (int i = 0; i < 5; ++i) {
            show(encode(colour, true));
            if (off(colour) <= 40) return true;
        }
        return false;
    };
    const auto times_told = [&] {
        std::lock_guard lock(mutex);
        return not_shown.size();
    };
    EXPECT_TRUE(shows(red));
    signal_decoder(SIGKILL);
    while (!show(encode(red))) std::this_thread::yield();
    EXPECT_TRUE(shows(red));
    EXPECT_EQ(times_told(), 0);
    signal_decoder(SIGKILL);
    while (!times_told()) show(encode(red, true));
    while (!show(encode(blue))) std::this_thread::yield();
    EXPECT_THAT(shown, IsEmpty());
    EXPECT_EQ(times_told(), 1);
    advance_clock(100'000h);
    EXPECT_TRUE(shows(blue));
}

TEST_F(Showing, EndsWhateverTheProcessDoes) {
    EXPECT_FALSE(show(encode(red, true)));
    EXPECT_LE(off(red), 40);
    signal_decoder(SIGSTOP);
    EXPECT_FALSE(show(encode(red)));
    const auto start = std::chrono::steady_clock::now();
    pipe = FramePipe({});
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
}

TEST_F(Showing, SkipsToTheNewestFrame) {
    std::unique_lock hold(busy);
    EXPECT_FALSE(show(encode(red)));
    EXPECT_FALSE(show(encode(red)));
    EXPECT_FALSE(show(encode(red)));
    EXPECT_FALSE(show(encode(blue)));
    hold.unlock();
    // The thread may have taken the first frame before the others came, and shows one every 100 ms meanwhile.
    auto last = off(blue);
    for (int others = 0; others < 3 && last > 40; ++others) last = off(blue);
    EXPECT_LE(last, 40);
    EXPECT_THAT(shown, IsEmpty());
}

TEST_F(Showing, KeepsThePictureThatMovesWaitFor) {
    std::unique_lock hold(busy);
    EXPECT_FALSE(show(encode(red)));
    EXPECT_FALSE(show_moves({au, 0, size, {{0, 0, 1, 1, 64, 64}}}));
    hold.unlock();
    EXPECT_EQ(next()->patches.size(), 0u);
    EXPECT_EQ(next()->patches.size(), 1u);
}

TEST_F(Showing, ShowsNothingFromBeforeAFence) {
    std::unique_lock hold(busy);
    EXPECT_FALSE(show(encode(red)));
    pipe.fence();
    hold.unlock();
    EXPECT_TRUE(show(encode(red)));
    EXPECT_FALSE(show(encode(blue, true)));
    EXPECT_LE(off(blue), 40);
}

TEST_F(Showing, MovesPartsOfThePictureShownLast) {
    wanted.nv12 = true;
    const MovedAreas areas{1, 0, size, {{32, 32, 100, 101, 64, 40}}};
    EXPECT_TRUE(show_moves(areas));
    EXPECT_FALSE(show(encode(red)));
    const auto first = *next();
    EXPECT_FALSE(show_moves(areas));
    const auto moved = *next();
    EXPECT_FALSE(std::ranges::equal(*moved.nv12, *first.nv12));
    ASSERT_EQ(moved.patches.size(), 1u);
    const auto row = [&](const ShownPicture& picture, int x, int y) {
        return ByteView(*picture.bgra).subspan((std::size_t(y) * size.width + x) * 4, 64 * 4);
    };
    EXPECT_EQ(to_hex(row(moved, 100, 101)), to_hex(row(first, 32, 32)));
    EXPECT_EQ(to_hex(ByteView(moved.patches[0].bgra).first(64 * 4)), to_hex(row(first, 32, 32)));
    // The same update again is out of turn, and so is everything up to the next key frame.
    EXPECT_FALSE(show_moves(areas));
    while (!show_moves(areas)) std::this_thread::yield();
    EXPECT_TRUE(show(encode(red)));
    EXPECT_FALSE(show(encode(blue, true)));
    EXPECT_LE(off(blue), 40);
}

TEST_F(Showing, ComposesFullChroma) {
    encoder.configure({.mode = 1, .chroma444 = true});
    wanted = {.nv12 = true};
    EXPECT_FALSE(show(encode(red)));
    const auto picture = *next();
    EXPECT_FALSE(picture.nv12);
    EXPECT_LE(distance(*picture.bgra, size, red), 40);
    // Without the second stream the main one is enough.
    encoder.configure({.mode = 1});
    EXPECT_FALSE(show(encode(red)));
    EXPECT_TRUE(next()->nv12);
}

}  // namespace
}  // namespace qz::picture
