// The rules that a feed's worker follows, each by itself.
#include <gmock/gmock.h>

#include "desk/bridge.h"
#include "desk/follower.h"
#include "desk/picture_stream.h"
#include "desk/window_tracker.h"
#include "platform/sessions.h"
#include "support/display.h"
#include "support/hex.h"
#include "support/scratch.h"

namespace qz::desk {
namespace {

using namespace proto::input;
using platform::Rect;

TEST(Bridge, WritesWhatItAlwaysDid) {
    const std::pair<Bridge, const char*> cases[] = {
        {bridge::Capture{false, true, -1920, 0, 1920, 1080}, "00 00 01 ff1d 00 801e f010"},
        {bridge::Limits{700'000, 50, 1280, 720}, "08 e0dc2a 32 800a d005"},
        {bridge::Inputs{{Key{0x41, true}}}, "0a 01 03 41 01"},
        {bridge::VideoBlob{std::make_shared<Bytes>(Bytes{7, 8})}, "0b 02 0708"},
        {bridge::WindowFrame{1, 2, 3, 65535, true}, "10 01 02 03 ffff03 01"},
        {bridge::CurtainDone{true, false}, "13 01 00"},
        {bridge::FrameTaken{}, "14"},
    };
    for (const auto& [message, bytes] : cases) EXPECT_EQ(proto::pack(message), test::from_hex(bytes)) << bytes;
    EXPECT_FALSE(proto::unpack<Bridge>(test::from_hex("17")));
    EXPECT_FALSE(proto::unpack<Bridge>(test::from_hex("11 02")));
}

TEST(Follower, ShowsTheSignInScreenOnlyWhereAllowed) {
    test::ScratchDir root;
    test::ScratchVariable place("QZ_PLATFORM_ROOT", root.path());
    test::Display display(800, 600);
    const Rect part{400, 0, 400, 600}, whole{0, 0, 800, 600};
    platform::Session session{.user = getuid(), .environment = {{"DISPLAY", display.name()}}};
    Follower follower;
    auto area = [&](bool logon_screen) {
        EXPECT_TRUE(platform::set_sessions({&session, 1}));
        advance_clock(1s);
        return follower.prepare(logon_screen, part);
    };
    EXPECT_EQ(area(false), part);
    follower.take_switched();
    session.locked = true;
    EXPECT_EQ(area(false), whole);
    EXPECT_TRUE(follower.take_switched());
    session.user.reset();
    EXPECT_EQ(area(false), std::nullopt);
    EXPECT_EQ(area(true), whole);
}

TEST(WindowTracker, TellsWhileAWindowIsDragged) {
    test::Display display(1001, 1001);
    test::Visitor program;
    auto window = program.window(0, 0, 501, 501, 0);
    auto name = [&](const char* text) {
        auto* reply = xcb_intern_atom_reply(program, xcb_intern_atom(program, 0, strlen(text), text), nullptr);
        auto atom = reply->atom;
        free(reply);
        return atom;
    };
    xcb_change_property(program, XCB_PROP_MODE_REPLACE, program.root(), name("_NET_ACTIVE_WINDOW"), XCB_ATOM_WINDOW, 32,
                        1, &window);
    program.settle();
    const Rect screen{0, 0, 1001, 1001};
    WindowTracker tracker;
    auto look = [&](Clock::duration later) {
        advance_clock(later);
        return tracker.look(screen);
    };
    EXPECT_FALSE(look(50ms));
    EXPECT_FALSE(look(50ms));
    const std::uint32_t place[] = {500, 1000};
    xcb_configure_window(program, window, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y, place);
    program.settle();
    EXPECT_FALSE(look(10ms)) << "not so often";
    auto moved = look(50ms);
    EXPECT_FALSE(moved) << "one row of it is left on the screen";
    const std::uint32_t back[] = {500, 500};
    xcb_configure_window(program, window, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y, back);
    program.settle();
    EXPECT_FALSE(look(50ms)) << "a window seen for the first time";
    const std::uint32_t on[] = {250, 500};
    xcb_configure_window(program, window, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y, on);
    program.settle();
    moved = look(50ms);
    ASSERT_TRUE(moved);
    EXPECT_TRUE(moved->dragging);
    EXPECT_EQ(std::tuple(moved->x, moved->y, moved->width, moved->height), std::tuple(16384, 32768, 32800, 32800));
    EXPECT_FALSE(look(200ms));
    moved = look(50ms);
    ASSERT_TRUE(moved);
    EXPECT_FALSE(moved->dragging);
}

TEST(PictureStream, KnowsWhenThisPcIsTooSlow) {
    PictureStream stream;
    stream.configure({.limits = picture::Limits{.frame_ms = 50}});
    for (auto took : {60ms, 60ms, 40ms, 60ms}) stream.note_turn(took);
    EXPECT_FALSE(stream.overloaded());
    stream.note_turn(51ms);
    EXPECT_TRUE(stream.overloaded());
    for (int i = 0; i < 8; ++i) {
        advance_clock(3s);
        stream.note_turn(90ms);
        stream.note_turn(90ms, false);  // the same one made finer
    }
    EXPECT_FALSE(stream.overloaded()) << "new pages now and then";
}

}  // namespace
}  // namespace qz::desk
