// The first thing that this system is for: a specialist enters the password of a PC, sees its screen and works on it.
#include <gmock/gmock.h>

#include <random>

#include "host/sessions/access.h"
#include "link/video_writer.h"
#include "state/access_password.h"
#include "support/display.h"
#include "support/session.h"
// Last, since it defines words like None.
#include "support/hands.h"

namespace qz::host {
namespace {

using namespace proto::input;

struct Screen {
    test::Display display{640, 480};
    Loop loop;
};

struct LanSessionTest : test::TwoPcs<Screen> {
    // The colour 0xRRGGBB in the middle of the newest picture, a few shades off.
    std::optional<std::uint32_t> seen() {
        for (const auto& event : test::sent_to(*specialist.admin))
            if (const auto* frame = std::get_if<event::Frame>(&event)) {
                const auto& [width, height, pixels] = frame->picture;
                const auto* pixel = &(*pixels)[(height / 2 * width + width / 2) * 4];
                return (pixel[2] + 8) >> 4 << 20 | (pixel[1] + 8) >> 4 << 12 | (pixel[0] + 8) >> 4 << 4;
            }
        return std::nullopt;
    }
    // Two monitors side by side.
    static void split_screen() {
        EXPECT_EQ(system("xrandr --setmonitor left 320/100x480/100+0+0 screen && "
                         "xrandr --setmonitor right 320/100x480/100+320+0 none"),
                  0);
    }
    // A program of the person gets the keyboard.
    static void take_keys(test::Visitor& person) {
        const auto window = person.window(0, 0, 640, 480, 0, XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE);
        xcb_set_input_focus(person, XCB_INPUT_FOCUS_NONE, window, XCB_CURRENT_TIME);
        person.settle();
    }
    // Of this many pictures the key frames. A busy PC may need one itself.
    int key_frames(Seat& viewer, Seat& host, int pictures, const std::function<void()>& before_each) {
        test::Visitor person;
        int keys = 0;
        for (std::uint32_t i = 0; i < std::uint32_t(pictures); ++i) {
            const auto frames = viewer.video_in.frames;
            before_each();
            person.fill(0, 0, 64, 48, i % 2 ? 0xc08020 : 0x2040c0);  // a new scene would be one
            EXPECT_TRUE(until([&] { return viewer.video_in.frames > frames; }));
            keys += host.path.video_writer()->figures().last_key;
        }
        return keys;
    }
    // The road to him, as the PC has to see it.
    void narrow(Seat& viewer, Seat& host) {
        viewer.quality.response(0, Clock::now() + 1h);  // no further answers but these:
        ASSERT_TRUE(until([&] {
            host.quality.sent(Clock::now(), 100'000, false);
            for (std::uint64_t probe = 1; probe < 100; ++probe) host.quality.acknowledge({probe, 0}, Clock::now());
            return host.video_out.left_behind();
        }));
    }
    bool happens(test::Visitor& person, int type) {
        return until([&] {
            const std::unique_ptr<xcb_generic_event_t, decltype(&free)> event(xcb_poll_for_event(person), free);
            return event && (event->response_type & 0x7f) == type;
        });
    }
};

TEST_F(LanSessionTest, TheSpecialistSeesTheScreenAndWorksOnIt) {
    test::Visitor person;
    person.fill(0, 0, 640, 480, 0x2040c0);
    pc.host.access_hash = *hash_access_password("верный");

    auto [viewer, host] = test::connect(specialist, pc, true);
    queue_bound_access(viewer, SecretText("неверный"));
    flush_access_early(specialist.host, viewer);
    EXPECT_TRUE(until_told(*specialist.admin, "Неверный пароль доступа"));
    EXPECT_FALSE(host.let_in());
    EXPECT_EQ(specialist.host.counters.frames, 0);

    queue_bound_access(viewer, SecretText("верный"));
    flush_access_early(specialist.host, viewer);
    EXPECT_TRUE(until([&] { return seen() == 0x2040c0; }));
    person.fill(0, 0, 640, 480, 0xc08020);
    EXPECT_TRUE(until([&] { return seen() == 0xc08020; }));
    specialist.ask(specialist.admin, command::SetBlank{true});  // black for the person alone
    EXPECT_TRUE(until_told(*pc.client, "Картинка на том ПК скрыта"));
    person.window(0, 0, 640, 480, 0x20c040);
    EXPECT_TRUE(until([&] { return seen() == 0x20c040; }));
    specialist.ask(specialist.admin, command::SetBlank{false});
    EXPECT_TRUE(until_told(*pc.client, "Картинка на том ПК снова видна"));

    const auto window = person.window(100, 100, 200, 200, 0, XCB_EVENT_MASK_BUTTON_PRESS);
    viewer.path.send_channel(proto::Channel::input, proto::pack<proto::InputEvent>(Button{1, true, 20480, 27307}));
    std::unique_ptr<xcb_generic_event_t, decltype(&free)> event(nullptr, free);
    ASSERT_TRUE(until([&] {
        event.reset(xcb_poll_for_event(person));  // of another keyboard every program hears
        return event && (event->response_type & 0x7f) == XCB_BUTTON_PRESS;
    }));
    const auto& press = reinterpret_cast<const xcb_button_press_event_t&>(*event);
    EXPECT_EQ(press.event, window);
    EXPECT_NEAR(press.root_x, 200, 1);
    EXPECT_NEAR(press.root_y, 200, 1);

    viewer.path.send_control(proto::control::HangUp{});
    EXPECT_TRUE(until([&] { return host.over; }));
    EXPECT_FALSE(host.controls());
}

TEST_F(LanSessionTest, TheSpecialistChoosesTheMonitorThatHeSees) {
    test::Visitor person;
    person.fill(0, 0, 320, 480, 0x2040c0);
    person.fill(320, 0, 320, 480, 0xc08020);
    auto [viewer, host] = test::connect(specialist, pc);
    split_screen();
    ASSERT_TRUE(until([&] { return viewer.video_in.monitors.size() == 2; }));
    specialist.ask(specialist.admin, command::PickMonitor{1});
    EXPECT_TRUE(until([&] { return seen() == 0xc08020; }));
    specialist.ask(specialist.admin, command::PinMonitor{2});  // there is none
    specialist.ask(specialist.admin, command::Input{Key{'A', true}});
    ASSERT_TRUE(until([&] { return host.held.any(); }));
    specialist.ask(specialist.admin, command::PinMonitor{0});
    EXPECT_TRUE(until([&] { return seen() == 0x2040c0; }));
    EXPECT_FALSE(host.held.any()) << "nobody would let go of it";
    EXPECT_EQ(host.video_out.feed.screen, 0);
    EXPECT_EQ(pc.host.feed.satellites().size(), 1u);
}

TEST_F(LanSessionTest, HeKeepsHisMonitorWhenHisRoadGetsAsGoodAsTheOthers) {
    test::Visitor person;
    person.fill(320, 0, 320, 480, 0xc08020);
    split_screen();
    auto [viewer, host] = test::connect(specialist, pc);
    ASSERT_TRUE(until([&] { return viewer.video_in.monitors.size() == 2; }));
    host.video_out.feed.slow = true;
    auto& apart = pc.host.feed.satellite_for(host.video_out.feed);
    specialist.ask(specialist.admin, command::PickMonitor{1});
    EXPECT_TRUE(until([&] { return seen() == 0xc08020 && apart.live() && !pc.host.feed.live(); }));
    pass(3s);
    EXPECT_TRUE(until([&] { return pc.host.feed.live(); }));
    EXPECT_EQ(pc.host.feed.screen(), 1);
}

TEST_F(LanSessionTest, WhoseRoadIsTooNarrowCostsTheOthersNoKeyFrames) {
    auto [viewer, host] = test::connect(specialist, pc, false, "usual");
    auto [slow_viewer, slow] = test::connect(specialist, pc, false, "slow");
    ASSERT_TRUE(until([&] { return viewer.video_in.frames && slow_viewer.video_in.frames; }));
    narrow(slow_viewer, slow);
    EXPECT_LT(key_frames(viewer, host, 20, [&] { slow.video_out.last_picture.reset(); }), 5);
    const auto frames = slow_viewer.video_in.frames;
    pass(1s);
    EXPECT_TRUE(until([&] { return slow_viewer.video_in.frames > frames; }));
}

TEST_F(LanSessionTest, WhosePcSleepsCostsTheOthersNoKeyFrames) {
    auto [viewer, host] = test::connect(specialist, pc, false, "usual");
    auto [sleeper, asleep] = test::connect(specialist, pc, false, "asleep");
    ASSERT_TRUE(until([&] { return viewer.video_in.frames && sleeper.video_in.frames; }));
    sleeper.quality.response(0, Clock::now() + 1h);  // no further answers
    ASSERT_TRUE(test::live_until(
        loop, [&] { return asleep.video_out.left_behind(); }, 10s));
    EXPECT_LT(key_frames(viewer, host, 20, [&] { asleep.video_out.last_picture.reset(); }), 5);
    sleeper.quality = auto_quality::Feedback(Clock::now());
    EXPECT_TRUE(until([&] { return asleep.video_out.last_picture.has_value(); }));
}

// While his key frame is on its way the others go on.
TEST_F(LanSessionTest, WhoHasMissedPicturesGetsNoneThatBuildOnThem) {
    test::Visitor person;
    std::minstd_rand random;
    for (int i = 0; i < 400; ++i)
        person.fill(int(random() % 600), int(random() % 440), 40, 40, std::uint32_t(random() % 0x1000000));
    test::connect(specialist, pc, false, "usual");
    auto [slow_viewer, slow] = test::connect(specialist, pc, false, "slow");
    ASSERT_TRUE(until([&] { return slow_viewer.video_in.frames > 0; }));
    auto& writer = *slow.path.video_writer();
    writer.start_over();
    ASSERT_TRUE(until([&] { return writer.figures().queued_frames && writer.figures().need_key; }));
    narrow(slow_viewer, slow);
    const auto requests = specialist.host.counters.key_requests;
    for (std::uint32_t i = 0; i < 50; ++i) {
        person.fill(0, 0, 64, 48, i % 2 ? 0xc08020 : 0x2040c0);
        test::live(loop, 10ms, 10ms);
    }
    EXPECT_EQ(specialist.host.counters.key_requests, requests);
}

TEST_F(LanSessionTest, WhoAsksForKeyFramesWithoutEndGetsTheOthersFew) {
    auto [viewer, host] = test::connect(specialist, pc, false, "usual");
    auto [other_viewer, other] = test::connect(specialist, pc, false, "other");
    ASSERT_TRUE(until([&] { return viewer.video_in.frames && other_viewer.video_in.frames; }));
    const auto ask = [&] { other_viewer.path.send_control(proto::control::KeyFrameRequest{}); };
    EXPECT_LT(key_frames(viewer, host, 30, ask), 15);
}

// Its number is higher than that of the picture before.
TEST_F(LanSessionTest, AKeyFrameForANewcomerIsNoLossToTheOthers) {
    auto [viewer, host] = test::connect(specialist, pc);
    ASSERT_TRUE(until([&] { return viewer.video_in.frames && pc.host.counters.pictures_sent; }));
    test::live(loop, 2s, 20ms);  // no step makes a picture late
    // A busy PC that shows pictures late asks for one itself, but not each time.
    bool is_loss = true;
    for (int i = 0; i < 5 && is_loss; ++i) {
        const auto requests = specialist.host.counters.key_requests;
        const auto frames = viewer.video_in.frames;
        host.video_out.last_loss.reset();
        pc.host.feed.request_key_frame(true);
        ASSERT_TRUE(until([&] { return viewer.video_in.frames > frames; }));
        test::live(loop, 1s, 20ms);
        is_loss = specialist.host.counters.key_requests > requests || host.video_out.last_loss;
    }
    EXPECT_FALSE(is_loss);
}

TEST_F(LanSessionTest, WhosePcDecodesSlowlyHoldsUpNobodyElse) {
    test::connect(specialist, pc, false, "usual");
    auto [slow_viewer, slow] = test::connect(specialist, pc, false, "slow");
    const auto pace = [](const DesktopFeed& feed) { return picture::frame_interval(feed.settings()); };
    slow_viewer.path.send_control(proto::control::PictureTime{66});
    ASSERT_TRUE(until([&] { return slow.video_out.picture_ms == 66; }));
    EXPECT_LT(pace(pc.host.feed), 50ms);
    pass(1s);
    EXPECT_TRUE(until([&] { return slow.video_out.feed.slow; }));
    EXPECT_LT(pace(pc.host.feed), 50ms);
    EXPECT_EQ(pace(pc.host.feed.feed_of(slow.video_out.feed)), 66ms);
    slow_viewer.path.send_control(proto::control::PictureTime{0});
    ASSERT_TRUE(until([&] { return slow.video_out.picture_ms == 0; }));
    pass(3s);
    EXPECT_TRUE(until([&] { return !slow.video_out.feed.slow; }));
}

TEST_F(LanSessionTest, TheMonitorThatHeAskedForWhenDiallingComesAfterThePassword) {
    test::Visitor person;
    person.fill(0, 0, 320, 480, 0x2040c0);
    person.fill(320, 0, 320, 480, 0xc08020);
    split_screen();
    auto [viewer, host] = test::connect(specialist, pc, true);
    viewer.video_in.wanted_screen = 1;
    test::live(loop, 1s);
    admit(pc.host, host, 15);
    EXPECT_TRUE(until([&] { return seen() == 0xc08020; }));
    EXPECT_EQ(host.video_out.feed.screen, 1);
}

TEST_F(LanSessionTest, UnderWaylandBothPeopleReadWhatHelps) {
    test::Visitor person;
    person.fill(0, 0, 640, 480, 0x2040c0);
    ASSERT_EQ(system("xrandr --setmonitor XWAYLAND0 640/200x480/200+0+0 screen"), 0);
    test::connect(specialist, pc);
    EXPECT_TRUE(until([&] { return seen() == 0x101020; }));  // between two lines of text
    EXPECT_TRUE(until_told(*pc.client, "Специалист не видит экран: рабочий стол работает на Wayland."));
}

TEST_F(LanSessionTest, ASpecialistReadsWhatADesktopOnWaylandRefuses) {
    ASSERT_EQ(system("xrandr --setmonitor XWAYLAND0 640/200x480/200+0+0 screen"), 0);
    auto [viewer, host] = test::connect(specialist, pc);
    EXPECT_TRUE(until([&] { return viewer.video_in.frames > 0; }));
    specialist.ask(specialist.admin, command::SetBlank{true});
    EXPECT_TRUE(until_told(*specialist.admin, "Экран того ПК не затемнить: его рабочий стол этого не позволяет"));
    specialist.ask(specialist.admin, command::SetInputLock{true});
    EXPECT_TRUE(until_told(*specialist.admin, "Ввод на том ПК остаётся включён"));
    EXPECT_FALSE(host.screen_dark || host.input_locked);
}

TEST_F(LanSessionTest, TheSpecialistHearsWhereAWindowIsDraggedTo) {
    test::Visitor person;
    const auto window = person.window(0, 0, 100, 100, 0xc08020);
    const auto active = platform::x11::shared()->atom("_NET_ACTIVE_WINDOW");
    xcb_change_property(person, XCB_PROP_MODE_REPLACE, person.root(), active, XCB_ATOM_WINDOW, 32, 1, &window);
    test::connect(specialist, pc);
    ASSERT_TRUE(until([&] { return seen().has_value(); }));

    std::optional<event::WindowFrame> told;
    EXPECT_TRUE(until([&] {
        const std::uint32_t place[] = {std::uint32_t(unix_millis() % 500)};
        xcb_configure_window(person, window, XCB_CONFIG_WINDOW_X, place);
        person.settle();
        for (const auto& event : test::sent_to(*specialist.admin))
            if (const auto* scoped = std::get_if<event::Scoped>(&event))
                if (const auto* sizes = std::get_if<event::WindowFrame>(scoped->event.get())) told = *sizes;
        return told.has_value();
    }));
    EXPECT_TRUE(told->dragging);
    EXPECT_NEAR(told->height, 65535 * 100 / 480, 200);
}

// Its end would make it light again for nobody.
TEST_F(LanSessionTest, WhoDoesNotWatchLeavesTheScreenAsItIs) {
    auto [viewer, host] = test::connect(specialist, pc);
    admit(pc.host, host, proto::policy::control);
    viewer.path.send_control(proto::control::ScreenBlank{true});
    viewer.path.send_control(proto::control::ScreenBlank{false});
    std::vector<std::string> told;
    EXPECT_TRUE(until([&] {
        std::ranges::move(test::texts_to(*pc.client), std::back_inserter(told));
        return testing::Value(told, testing::Contains("Картинка на том ПК снова видна"));
    }));
    EXPECT_THAT(told, testing::Not(testing::Contains("Картинка на том ПК скрыта")));
}

TEST_F(LanSessionTest, AKeyThatIsHeldWhenTheSessionBreaksOffDoesNotStayDown) {
    test::Visitor person;
    take_keys(person);
    test::connect(specialist, pc, false, "stays");
    auto [viewer, host] = test::connect(specialist, pc, false, "breaks off");
    EXPECT_TRUE(until([&] { return viewer.video_in.frames > 0; }));
    viewer.path.send_channel(proto::Channel::input, proto::pack<proto::InputEvent>(Key{0x11, true}));
    EXPECT_TRUE(happens(person, XCB_KEY_PRESS));
    pc.host.seats.incoming.place_for("breaks off")->reset();
    EXPECT_TRUE(happens(person, XCB_KEY_RELEASE));
}

TEST_F(LanSessionTest, ThePersonGetsHisPcBackWhenTheSpecialistsProgramCrashes) {
    test::Visitor person;
    take_keys(person);
    auto [viewer, host] = test::connect(specialist, pc);
    EXPECT_TRUE(until([&] { return viewer.video_in.frames > 0; }));
    specialist.ask(specialist.admin, command::Input{Key{'A', true}});
    EXPECT_TRUE(happens(person, XCB_KEY_PRESS));
    specialist.ask(specialist.admin, command::SetBlank{true});
    EXPECT_TRUE(until_told(*pc.client, "Картинка на том ПК скрыта"));
    specialist.ask(specialist.admin, command::SetInputLock{true});
    EXPECT_TRUE(until_told(*pc.client, "Клавиатура и мышь этого ПК выключены специалистом"));

    specialist.admin->outbox->close();
    EXPECT_TRUE(until_told(*pc.client, "Картинка на том ПК снова видна"));
    EXPECT_TRUE(happens(person, XCB_KEY_RELEASE));
    EXPECT_TRUE(until([&] { return !pc.host.feed.local_input_blocked(); }));
    EXPECT_TRUE(host.let_in()) << "he may come back";
}

TEST_F(LanSessionTest, ThePersonTakesHisInputBackForTheWholeSession) {
    constexpr int control = 37, alt = 64, del = 119;
    test::Hands person;  // the display hides devices that are held back
    auto [viewer, host] = test::connect(specialist, pc);
    specialist.ask(specialist.admin, command::SetInputLock{true});
    EXPECT_TRUE(until_told(*pc.client, "Клавиатура и мышь этого ПК выключены специалистом"));
    for (const int key : {control, alt, del}) person.key(key, true);
    for (const int key : {del, alt, control}) person.key(key, false);
    EXPECT_TRUE(until_told(*pc.client, "Ввод на этом ПК снова работает"));
    EXPECT_FALSE(host.controls()) << "the specialist's hand could keep the pointer from every button";
    constexpr auto stays_on =
        "Ввод на том ПК остаётся включён: человек вернул его себе, или рабочий стол не даёт его выключать";
    EXPECT_TRUE(until_told(*specialist.admin, stays_on));
    specialist.ask(specialist.admin, command::SetInputLock{true});
    EXPECT_TRUE(until_told(*specialist.admin, stays_on));
    EXPECT_FALSE(host.input_locked || pc.host.feed.local_input_blocked());
    pass(16s);
    EXPECT_TRUE(until([&] { return host.controls() && !pc.host.person.taken_back; }));

    // Without a lock
    for (const int key : {control, alt, del}) person.key(key, true);
    for (const int key : {del, alt, control}) person.key(key, false);
    EXPECT_TRUE(until([&] { return !host.controls(); }));
}

TEST_F(LanSessionTest, ThePersonsInputStandsStillWhateverTheSpecialistWatches) {
    auto [viewer, host] = test::connect(specialist, pc);
    viewer.path.send_control(proto::control::PinMonitor{0});
    EXPECT_TRUE(until([&] { return host.video_out.feed.screen && !pc.host.feed.live(); }));
    specialist.ask(specialist.admin, command::SetInputLock{true});
    EXPECT_TRUE(until_told(*pc.client, "Клавиатура и мышь этого ПК выключены специалистом"));
    EXPECT_TRUE(until_told(*specialist.admin, "Ввод на том ПК выключен"));
    viewer.path.send_control(proto::control::HangUp{});
    EXPECT_TRUE(until_told(*pc.client, "Ввод на этом ПК снова работает"));
}

}  // namespace
}  // namespace qz::host
