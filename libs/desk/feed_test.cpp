#include "desk/feed.h"

#include <gmock/gmock.h>

#include "desk/input_queue.h"
#include "desk/test_viewer.h"
#include "platform/sessions.h"
#include "support/scratch.h"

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

TEST(DesktopFeed, ShowsTheScreenAndActsOnIt) {
    test::Display display(2560, 1440);
    test::Program program(0x204080);
    test::Viewer viewer;
    viewer.feed.set_live(true);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {0x80, 0x40, 0x20}); }));
    EXPECT_EQ(viewer.size, (Size{2560, 1440}));
    EXPECT_EQ(viewer.shapes, 1u);

    program.fill(1280, 0, 1280, 1440, 0xe0a010, program.window);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(192, 128, {0x10, 0xa0, 0xe0}); }));
    EXPECT_TRUE(viewer.shows(64, 128, {0x80, 0x40, 0x20}));

    // A second viewer joins while nothing moves.
    auto keys = viewer.keys;
    viewer.feed.request_key_frame();
    EXPECT_TRUE(viewer.until([&] { return viewer.keys > keys && viewer.shapes == 2; }));

    // The encoder wants another size, and nothing moves.
    auto settings = viewer.feed.settings();
    settings.mode = picture::Settings::least_data;
    viewer.feed.apply(settings);
    EXPECT_TRUE(viewer.until([&] { return viewer.size == Size{1920, 1080}; }));

    // What the specialist holds when he goes is released.
    viewer.feed.push_input(Key{'A', true});
    EXPECT_TRUE(viewer.until([&] { return program.seen() == std::vector<std::string>{"key+38"}; }));
    viewer.feed.set_live(false);
    EXPECT_TRUE(viewer.until([&] { return program.seen() == std::vector<std::string>{"key-38"}; }));
}

TEST(DesktopFeed, SurvivesTheDisplay) {
    auto display = std::make_unique<test::Display>(640, 480);
    test::Viewer viewer;
    viewer.feed.set_live(true);
    test::Visitor().fill(0, 0, 640, 480, 0xffffff);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {255, 255, 255}); }));
    display = nullptr;
    display = std::make_unique<test::Display>(800, 600);
    test::Visitor().fill(0, 0, 800, 600, 0x00ff00);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {0, 255, 0}); }));
}

TEST(DesktopFeed, ShowsADesktopAsSoonAsItIsUp) {
    test::Display display(640, 480);
    test::Visitor().fill(0, 0, 640, 480, 0x204080);
    ASSERT_EQ(system("xrandr --setmonitor XWAYLAND0 640/200x480/200+0+0 screen"), 0);
    test::Viewer viewer;
    viewer.feed.set_live(true);
    EXPECT_TRUE(viewer.until([&] { return viewer.feed.hidden() && viewer.frames; }));
    ASSERT_EQ(system("xrandr --delmonitor XWAYLAND0"), 0);
    const auto start = Clock::now();
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {0x80, 0x40, 0x20}); }));
    EXPECT_LT(elapsed(start), 3s);
}

TEST(DesktopFeed, ASatelliteShowsItsOwnMonitorAndActsOnIt) {
    test::Display display(1280, 720);
    ASSERT_EQ(system("xrandr --setmonitor left 640/200x720/200+0+0 screen && "
                     "xrandr --setmonitor right 640/200x720/200+640+0 none"),
              0);
    test::Visitor program;
    program.fill(0, 0, 640, 720, 0x204080);
    program.fill(640, 0, 640, 720, 0xe0a010);
    test::Viewer viewer;
    auto& right = viewer.feed.satellite_for({.screen = 1});
    viewer.watched = &right;
    right.set_live(true);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(20, 128, {0x10, 0xa0, 0xe0}); }));
    EXPECT_EQ(viewer.size, (Size{640, 720}));
    right.push_input(PointerMove{0, 65535});
    EXPECT_TRUE(viewer.until([&] { return program.pointer() == std::pair(640, 719); }));
}

// He would take them for late ones, and see none for minutes.
TEST(DesktopFeed, PicturesForWhoComesFromAnotherFeedHaveHigherNumbers) {
    test::Display display(640, 480);
    Loop loop;
    DesktopFeed feed(loop, [] {});
    const auto key_frame = [&](DesktopFeed& from, bool newcomer) {
        std::uint32_t number = 0;
        from.request_key_frame(newcomer);
        EXPECT_TRUE(test::run_until(loop, [&] {
            const auto blob = from.take_picture();
            const auto first =
                blob ? proto::unpack<proto::VideoChunk>(proto::blob_chunks(*blob).front()) : std::nullopt;
            if (first && first->frame.key) number = first->frame.au;
            return number > 0;
        }));
        return number;
    };
    feed.set_live(true);
    key_frame(feed, false);
    std::this_thread::sleep_for(100ms);
    auto& slow = feed.satellite_for({.slow = true});
    slow.set_live(true);
    const auto last = key_frame(slow, false);
    key_frame(feed, true);
    EXPECT_GT(key_frame(feed, false), last);
}

TEST(DesktopFeed, WhoGetsHisPicturesApartActsWithTheOthersOnTheirScreen) {
    std::optional<test::Display> display(std::in_place, 1280, 720);
    ASSERT_EQ(system("xrandr --setmonitor left 640/200x720/200+0+0 screen && "
                     "xrandr --setmonitor right 640/200x720/200+640+0 none"),
              0);
    Loop loop;
    DesktopFeed feed(loop, [] {});
    display.reset();  // a service has none: it knows the screens from a helper
    const DesktopFeed::Choice slow{.slow = true};
    auto& apart = feed.satellite_for(slow);
    EXPECT_EQ(&feed.hands_of(slow), &apart) << "he is alone";
    feed.set_live(true);
    EXPECT_EQ(&feed.hands_of(slow), &feed);
    EXPECT_TRUE(apart.pick_screen(1));
    EXPECT_EQ(&feed.hands_of(slow), &apart);
}

TEST(DesktopFeed, ShowsTheSignInScreenToAllViewers) {
    test::ScratchDir root;
    test::ScratchVariable place("QZ_PLATFORM_ROOT", root.path());
    test::Display display(640, 480);
    const platform::Session nobody{.environment = {{"DISPLAY", display.name()}}};
    ASSERT_TRUE(platform::set_sessions({&nobody, 1}));
    test::Viewer viewer;
    const auto sees = [&](DesktopFeed& feed) {
        const auto before = viewer.frames;
        viewer.watched = &feed;
        feed.set_live(true);
        return viewer.until([&] { return viewer.frames > before; });
    };
    EXPECT_TRUE(sees(viewer.feed));
    EXPECT_TRUE(viewer.shows(10, 10, {0x1a, 0x14, 0x12})) << "without a password there is an explanation in its place";
    auto& before = viewer.feed.satellite_for({.screen = 0});
    viewer.feed.show_logon_screen(true);
    test::Visitor().fill(0, 0, 640, 480, 0x204080);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(10, 10, {0x80, 0x40, 0x20}); }));
    EXPECT_TRUE(sees(before));
    EXPECT_TRUE(sees(viewer.feed.satellite_for({.slow = true})));
}

TEST(DesktopFeed, KeepsTheSatellitesThatAreWatched) {
    Loop loop;
    DesktopFeed feed(loop, [] {});
    const DesktopFeed::Choice third{.screen = 3}, slow{.slow = true};
    EXPECT_EQ(&feed.feed_of({}), &feed);
    EXPECT_EQ(&feed.feed_of(third), &feed);
    auto& satellite = feed.satellite_for(third);
    EXPECT_EQ(&feed.satellite_for(third), &satellite);
    EXPECT_EQ(&feed.feed_of(third), &satellite);
    EXPECT_FALSE(satellite.pick_screen(0));
    auto& other = feed.satellite_for(slow);
    feed.satellite_for({.screen = 3, .slow = true});
    const DesktopFeed::Choice chosen[] = {third, {}, slow};
    feed.keep_satellites(chosen);
    EXPECT_THAT(feed.satellites(), ElementsAre(&satellite, &other));
}

}  // namespace
}  // namespace qz
