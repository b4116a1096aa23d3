#include "desk/feed.h"

#include <gmock/gmock.h>

#include "desk/input_queue.h"
#include "proto/cursor.h"
#include "proto/video.h"
#include "support/display.h"
#include "video/live_decoder.h"

namespace qz {
namespace {

using namespace proto::input;
using testing::ElementsAre;

TEST(InputQueue, KeepsOnlyTheLastPlace) {
    auto left = [](std::initializer_list<proto::InputEvent> events) {
        desk::InputQueue queue;
        for (const auto& event : events) queue.push(event);
        std::vector<std::size_t> kinds;
        for (const auto& entry : queue.take()) kinds.push_back(entry.event.index());
        return kinds;
    };
    EXPECT_THAT(left({PointerMove{1, 1}, PointerMove{2, 2}, PointerMove{3, 3}}), ElementsAre(0));
    EXPECT_THAT(left({PointerMove{1, 1}, Key{'A', true}, PointerMove{2, 2}}), ElementsAre(0, 3, 0));
    EXPECT_THAT(left({Key{'A', true}, PointerMove{1, 1}, Button{1, true, 2, 2}}), ElementsAre(3, 1));
    EXPECT_THAT(left({PointerDot{1, 1}, PointerDot{2, 2}, PointerMove{1, 1}}), ElementsAre(5, 0));
    EXPECT_THAT(left({Wheel{120, 1, 1}, Wheel{120, 1, 1}}), ElementsAre(2, 2));
}

// A host with one viewer: takes what the feed has and decodes it.
class Viewer {
public:
    Loop loop;
    DesktopFeed feed{loop, [this] { take(); }};
    std::uint32_t frames = 0, keys = 0, shapes = 0;
    Size size;

    // Runs the loop until `done`, for 5 seconds at most.
    bool until(auto done) {
        for (int i = 0; i < 500 && !done(); ++i) loop.run_for(10ms);
        return done();
    }
    // Blue, green and red of the newest picture; 0 to 255 from left to right and top to bottom.
    bool shows(int x, int y, std::array<int, 3> colour) {
        if (!picture_) return false;
        const auto* pixel = &(*picture_)[(size.height * y / 256 * size.width + size.width * x / 256) * 4];
        for (int i = 0; i < 3; ++i)
            if (std::abs(pixel[i] - colour[i]) > 16) return false;
        return true;
    }

private:
    void take() {
        for (const auto& message : feed.take_cursor())
            if (auto piece = proto::unpack<proto::CursorPiece>(message); piece && piece->count && !piece->index)
                ++shapes;
        auto blob = feed.take_picture();
        if (!blob) return;
        std::optional<proto::VideoFrame> frame;
        for (auto chunk : proto::blob_chunks(*blob)) frame = assembly_.push(chunk).frame;
        ASSERT_TRUE(frame);
        ++frames;
        keys += frame->header.key;
        size = {frame->header.width, frame->header.height};
        auto decoded = decoder_.push_wanted(frame->header.au, size, frame->header.key, frame->data, {.bgra = true});
        ASSERT_TRUE(decoded) << decoded.error().text;
        if (*decoded) picture_ = (*decoded)->bgra;
    }
    proto::VideoAssembly assembly_;
    picture::LiveDecoder decoder_;
    picture::SharedBytes picture_;
    asio::executor_work_guard<Loop::executor_type> open_{loop.get_executor()};
};

TEST(DesktopFeed, ShowsTheScreenAndActsOnIt) {
    test::Display display(1920, 1080);
    test::Visitor program;
    auto window = program.window(0, 0, 1920, 1080, 0x204080, XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE);
    xcb_set_input_focus(program, XCB_INPUT_FOCUS_NONE, window, XCB_CURRENT_TIME);
    program.settle();

    Viewer viewer;
    viewer.feed.set_live(true);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {0x80, 0x40, 0x20}); }));
    EXPECT_EQ(viewer.size, (Size{1280, 720}));
    EXPECT_EQ(viewer.shapes, 1u);

    program.fill(960, 0, 960, 1080, 0xe0a010, window);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(192, 128, {0x10, 0xa0, 0xe0}); }));
    EXPECT_TRUE(viewer.shows(64, 128, {0x80, 0x40, 0x20}));

    // A second viewer joins while nothing moves.
    auto keys = viewer.keys;
    viewer.feed.request_key_frame();
    EXPECT_TRUE(viewer.until([&] { return viewer.keys > keys && viewer.shapes == 2; }));

    // The encoder wants another size, and nothing moves.
    auto settings = viewer.feed.settings();
    settings.limits->width = 640;
    settings.limits->height = 360;
    viewer.feed.apply(settings);
    EXPECT_TRUE(viewer.until([&] { return viewer.size == Size{640, 360}; }));

    // What the specialist holds when he goes is released.
    viewer.feed.push_input(Key{'A', true});
    std::vector<int> seen;
    auto keys_seen = [&] {
        program.settle();
        while (auto* event = reinterpret_cast<xcb_key_press_event_t*>(xcb_poll_for_event(program))) {
            if (event->response_type == XCB_KEY_PRESS) seen.push_back(event->detail);
            if (event->response_type == XCB_KEY_RELEASE) seen.push_back(-event->detail);
            free(event);
        }
        return seen.size();
    };
    EXPECT_TRUE(viewer.until([&] { return keys_seen() == 1; }));
    viewer.feed.set_live(false);
    EXPECT_TRUE(viewer.until([&] { return keys_seen() == 2; }));
    EXPECT_THAT(seen, ElementsAre(38, -38));
}

TEST(DesktopFeed, SurvivesTheDisplay) {
    auto display = std::make_unique<test::Display>(640, 480);
    Viewer viewer;
    viewer.feed.set_live(true);
    test::Visitor().fill(0, 0, 640, 480, 0xffffff);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {255, 255, 255}); }));
    display = nullptr;
    display = std::make_unique<test::Display>(800, 600);
    test::Visitor().fill(0, 0, 800, 600, 0x00ff00);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {0, 255, 0}); }));
}

TEST(DesktopFeed, KeepsASatelliteForEachPinnedScreen) {
    Loop loop;
    DesktopFeed feed(loop, [] {});
    EXPECT_EQ(&feed.feed_of(std::nullopt), &feed);
    EXPECT_EQ(&feed.feed_of(3), &feed);
    auto& third = feed.satellite_for(3);
    EXPECT_EQ(&feed.satellite_for(3), &third);
    EXPECT_EQ(&feed.feed_of(3), &third);
    EXPECT_FALSE(third.pick_screen(0));
    feed.satellite_for(1);
    const std::uint8_t pinned[] = {3};
    feed.keep_satellites(pinned);
    EXPECT_THAT(feed.satellites(), ElementsAre(&third));
}

}  // namespace
}  // namespace qz
