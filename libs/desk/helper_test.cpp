// The desktop helper is this program once more, so it has a main of its own here.
#include "desk/helper.h"

#include <gmock/gmock.h>

#include "desk/test_viewer.h"
#include "platform/processes.h"
#include "support/scratch.h"
#include "support/sound_server.h"
// Last, since it defines words like None.
#include "support/hands.h"

int main(int count, char** words) {
    if (count > 2 && std::string_view(words[1]) == "--desktop") {
        qz::desk::helper_main(words[2]);
        return 0;
    }
    testing::InitGoogleMock(&count, words);
    return RUN_ALL_TESTS();
}

namespace qz {
namespace {

using namespace proto::input;

// The newest one: that of an earlier test may still be ending.
std::optional<std::uint32_t> helper_process() {
    std::optional<std::uint32_t> newest;
    for (const auto& process : platform::processes())
        if (process.parent == std::uint32_t(getpid()) && process.name.starts_with("qz_desk"))
            newest = std::max(newest.value_or(0), process.id);
    return newest;
}

TEST(Helper, WorksForTheServiceAndIsReplacedWhenKilled) {
    test::ScratchDir folder;
    test::ScratchVariable place("QZ_PLATFORM_ROOT", folder.path()), state("QZ_CLIENT_DIR", folder.path()),
        wanted("QZ_DESKTOP_BRIDGE", "1");
    test::Display display(1280, 720);
    test::Program program(0x204080);
    auto log = [&] { return test::read_text(folder / "logs/qz_desk_tests.log"); };

    test::Viewer viewer;
    // Nobody watches yet: whatever comes now comes from the helper.
    ASSERT_TRUE(viewer.until([&] { return log().contains("мост установлен") && viewer.feed.take_screens_changed(); }));
    for (const bool blocked : {true, false}) {
        viewer.feed.block_local_input(blocked);
        EXPECT_TRUE(viewer.until([&] { return viewer.feed.local_input_blocked() == blocked; })) << blocked;
    }
    viewer.feed.set_live(true);
    ASSERT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {0x80, 0x40, 0x20}) && viewer.shapes; }));

    // Whatever else goes on, input arrives once and in order.
    std::vector<std::string> sent, seen;
    for (int i = 0; i < 300; ++i) {
        viewer.feed.push_input(Key{'A', true});
        viewer.feed.push_input(PointerMove{std::uint16_t(i * 200), 0});
        viewer.feed.push_input(Key{'A', false});
        viewer.feed.push_input(Wheel{120, 0, 0});
        sent.insert(sent.end(), {"key+38", "key-38", "button+4", "button-4"});
        if (i % 10 == 0) program.fill(i, 0, 10, 720, 0xffffff, program.window), viewer.loop.poll();
    }
    EXPECT_TRUE(viewer.until([&] {
        std::ranges::move(program.seen(), std::back_inserter(seen));
        return seen.size() >= sent.size();
    }));
    EXPECT_EQ(seen, sent);

    // While the network is stuck nothing piles up: one old frame may come, then the screen as it is.
    viewer.busy = true;
    for (std::uint32_t i = 0; i < 30; ++i) {
        program.fill(0, 0, 1280, 720, i * 0x080808, program.window);
        viewer.loop.run_for(50ms);
        viewer.loop.restart();
    }
    program.fill(0, 0, 1280, 720, 0x10a0e0, program.window);
    viewer.busy = false;
    auto before = viewer.frames;
    viewer.take();
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {0xe0, 0xa0, 0x10}); }));
    EXPECT_LE(viewer.frames - before, 2u);

    viewer.feed.push_input(Key{'A', true});
    ASSERT_TRUE(viewer.until([&] { return !program.seen().empty(); }));

    auto killed = helper_process();
    ASSERT_TRUE(killed);
    kill(pid_t(*killed), SIGKILL);
    auto start = Clock::now();
    ASSERT_TRUE(viewer.until([&] { return program.seen() == std::vector<std::string>{"key-38"}; }))
        << "the key must not stay down";
    ASSERT_TRUE(viewer.until([&] { return helper_process().value_or(*killed) != *killed; }));
    EXPECT_LT(elapsed(start), 2s);
    program.fill(0, 0, 1280, 720, 0xe0a010, program.window);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(128, 128, {0x10, 0xa0, 0xe0}); }));

    // The curtain is up in the person's session, and the viewer still sees what lies under it.
    ASSERT_TRUE(viewer.until([&] { return log().rfind("мост установлен") > log().rfind("мост закрыт"); }));
    std::optional<bool> covered;
    viewer.feed.set_curtain(true, [&](bool done) { covered = done; });
    ASSERT_TRUE(viewer.until([&] { return covered.has_value(); }));
    EXPECT_TRUE(*covered);
    EXPECT_EQ(program.pixel(640, 360), 0u);
    auto frames = viewer.frames;
    viewer.feed.request_key_frame();
    EXPECT_TRUE(viewer.until([&] { return viewer.frames > frames; }));
    EXPECT_TRUE(viewer.shows(128, 128, {0x10, 0xa0, 0xe0}));
}

TEST(Helper, TheDesktopGetsThePersonsCallOnlyWhileNobodyMayActHere) {
    test::ScratchDir folder;
    test::ScratchVariable place("QZ_PLATFORM_ROOT", folder.path()), state("QZ_CLIENT_DIR", folder.path()),
        wanted("QZ_DESKTOP_BRIDGE", "1");
    test::Display display(640, 480);
    test::Program desktop;
    test::Hands person;
    test::Viewer viewer;
    ASSERT_TRUE(viewer.until([&] { return viewer.feed.take_screens_changed(); }));
    viewer.feed.satellite_for({.screen = 0}).set_live(true);  // whatever is watched
    const auto desktop_gets_it = [&] {
        constexpr int control = 37, alt = 64, del = 119;
        for (const int key : {control, alt, del}) person.key(key, true);
        for (const int key : {del, alt, control}) person.key(key, false);
        test::live(viewer.loop, 100ms);
        return std::ranges::count(desktop.seen(), "key+119") > 0;
    };
    EXPECT_TRUE(desktop_gets_it());
    viewer.feed.set_controlled(true);
    EXPECT_TRUE(viewer.until([&] { return !desktop_gets_it(); }));
    EXPECT_TRUE(viewer.until([&] { return viewer.feed.local_input_taken_back(); }));
    for (int i = 0; i < 5; ++i) EXPECT_FALSE(desktop_gets_it()) << i;
    viewer.feed.set_controlled(false);
    EXPECT_TRUE(viewer.until(desktop_gets_it));
    EXPECT_TRUE(viewer.until([&] { return !viewer.feed.local_input_taken_back(); }));
}

TEST(Helper, IsReplacedWhenItDiesBeforeItCallsBack) {
    test::ScratchDir folder;
    test::ScratchVariable place("QZ_PLATFORM_ROOT", folder.path()), state("QZ_CLIENT_DIR", folder.path()),
        wanted("QZ_DESKTOP_BRIDGE", "1");
    test::Display display(640, 480);
    const auto start = Clock::now();
    test::Viewer viewer;
    viewer.loop.poll();
    const auto first = helper_process();
    ASSERT_TRUE(first);
    kill(pid_t(*first), SIGKILL);
    EXPECT_TRUE(viewer.until([&] { return viewer.feed.take_screens_changed(); }));
    EXPECT_LT(elapsed(start), 10s);
}

TEST(Helper, IsReplacedWhenItStopsForGood) {
    test::ScratchDir folder;
    test::ScratchVariable place("QZ_PLATFORM_ROOT", folder.path()), state("QZ_CLIENT_DIR", folder.path()),
        wanted("QZ_DESKTOP_BRIDGE", "1");
    test::Display display(640, 480);
    // As in a service, only the helper has the screen: this process numbers its frames by a clock that is ahead.
    const platform::Session session{.id = 2, .user = geteuid(), .environment = {{"DISPLAY", display.name()}}};
    ASSERT_TRUE(platform::set_sessions({&session, 1}));
    test::ScratchVariable no_display("DISPLAY", {});
    test::Viewer viewer;
    ASSERT_TRUE(viewer.until([&] { return viewer.feed.take_screens_changed(); }));
    viewer.feed.set_live(true);
    const auto stopped = helper_process();
    ASSERT_TRUE(stopped);
    kill(pid_t(*stopped), SIGSTOP);
    test::live(viewer.loop, 12s);
    EXPECT_TRUE(viewer.until([&] { return helper_process().value_or(*stopped) != *stopped; }));
    const auto before = viewer.frames;
    EXPECT_TRUE(viewer.until([&] { return viewer.frames > before; }));
}

// As for a service, which has no sound itself.
TEST(Helper, HearsWhatThePersonAtTheScreenPlays) {
    if (!test::has_sound_server()) GTEST_SKIP() << "no pulseaudio here";
    test::ScratchDir folder;
    test::ScratchVariable place("QZ_PLATFORM_ROOT", folder.path()), state("QZ_CLIENT_DIR", folder.path()),
        wanted("QZ_DESKTOP_BRIDGE", "1");
    test::Display display(640, 480);
    test::SoundServer server;
    server.play("first");
    platform::Session session{.id = 2,
                              .user = geteuid(),
                              .environment = {{"DISPLAY", display.name()}, {"PULSE_SERVER", getenv("PULSE_SERVER")}}};
    ASSERT_TRUE(platform::set_sessions({&session, 1}));
    test::ScratchVariable no_display("DISPLAY", {}), no_sound("PULSE_SERVER", {});
    test::Viewer viewer;
    const auto hears = [&] { return viewer.feed.take_sound().has_value(); };
    viewer.feed.listen("");
    EXPECT_TRUE(viewer.until(hears));

    const auto killed = helper_process();
    ASSERT_TRUE(killed);
    kill(pid_t(*killed), SIGKILL);
    ASSERT_TRUE(viewer.until([&] { return helper_process().value_or(*killed) != *killed; }));
    while (hears());
    EXPECT_TRUE(viewer.until(hears)) << "its successor goes on";

    // The next person's sound can't be had, and nobody hears the last one's any more.
    session.id = 3;
    session.environment["PULSE_SERVER"] = "unix:/nowhere";
    ASSERT_TRUE(platform::set_sessions({&session, 1}));
    std::optional<std::string> error;
    EXPECT_TRUE(viewer.until([&] { return (error = viewer.feed.take_sound_error()).has_value(); }));
    EXPECT_EQ(error, "Звук временно недоступен, повторяем открытие устройства: нет устройства вывода");
    while (hears());
    viewer.loop.run_for(300ms);
    EXPECT_FALSE(hears());
}

TEST(Helper, ExplainsADesktopThatGivesNoPicture) {
    test::ScratchDir folder;
    test::ScratchVariable place("QZ_PLATFORM_ROOT", folder.path()), state("QZ_CLIENT_DIR", folder.path()),
        wanted("QZ_DESKTOP_BRIDGE", "1");
    test::Display display(640, 480);
    test::Program program(0xffffff);
    ASSERT_EQ(system("xrandr --setmonitor XWAYLAND0 640/200x480/200+0+0 screen"), 0);
    test::Viewer viewer;
    ASSERT_TRUE(viewer.until([&] { return viewer.feed.take_screens_changed(); }));
    EXPECT_FALSE(viewer.feed.hidden()) << "nobody has looked yet";
    viewer.feed.set_live(true);
    EXPECT_TRUE(viewer.until([&] { return viewer.shows(10, 10, {0x1a, 0x14, 0x12}); }));
    EXPECT_TRUE(viewer.feed.hidden());
    viewer.feed.push_input(Key{'A', true});
    EXPECT_TRUE(viewer.until([&] { return viewer.feed.take_cursor().empty(); }));
    EXPECT_THAT(program.seen(), testing::IsEmpty()) << "nobody acts on what he can't see";
}

TEST(Helper, NeverClaimsACurtainThatIsNotUp) {
    test::ScratchDir folder;
    test::ScratchVariable place("QZ_PLATFORM_ROOT", folder.path()), state("QZ_CLIENT_DIR", folder.path()),
        wanted("QZ_DESKTOP_BRIDGE", "1");
    test::Display display(640, 480, "Composite");  // no curtain without that
    test::Viewer viewer;
    ASSERT_TRUE(viewer.until([&] { return viewer.feed.take_screens_changed(); }));
    for (int attempt = 1; attempt <= 3; ++attempt) {
        std::optional<bool> covered;
        viewer.feed.set_curtain(true, [&](bool done) { covered = done; });
        ASSERT_TRUE(viewer.until([&] { return covered.has_value(); }));
        EXPECT_FALSE(*covered) << attempt;
    }
}

}  // namespace
}  // namespace qz
