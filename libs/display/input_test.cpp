#include "display/input.h"

#include <X11/XF86keysym.h>
#include <gmock/gmock.h>

#include "display/cursor.h"
#include "support/display.h"
// Last, since it defines words like None.
#include "support/hands.h"
#include "support/soon.h"

namespace qz::platform {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

Injected inject(std::initializer_list<InputStep> steps) {
    return platform::inject(std::span(steps.begin(), steps.size()));
}

TEST(Input, ArrivesOnceAndInOrder) {
    test::Display display(1920, 1080);
    test::Program program;
    auto done =
        inject({PointerStep{65535, 65535}, PointerStep{32750, 0, 0, 1, true}, KeyStep{'A', true}, KeyStep{'A', false},
                PointerStep{32750, 0, 0, 1, false}, PointerStep{32750, 0, -120}, PointerStep{32750, 0, 300},
                PointerStep{32750, 0, 60}, PointerStep{32750, 0, 0, 2, true}, PointerStep{32750, 0, 0, 2, false}});
    EXPECT_EQ(done.accepted, 10u);
    EXPECT_THAT(program.seen(), ElementsAre("button+1", "key+38", "key-38", "button-1", "button+5", "button-5",  //
                                            "button+4", "button-4", "button+4", "button-4", "button+4", "button-4",
                                            "button+3", "button-3"));
    auto pointer = CursorWatch().pointer();
    EXPECT_EQ(pointer->x, 959);
    EXPECT_EQ(pointer->y, 0);
}

TEST(Input, RepeatsAKeyOnlyWhenThePeerDoes) {
    test::Display display;
    test::Program program;
    inject({KeyStep{'A', true}});
    usleep(900'000);  // the display's own repetition starts after 660 ms
    EXPECT_THAT(program.seen(), ElementsAre("key+38"));
    inject({KeyStep{'A', true}, KeyStep{'A', false}});
    EXPECT_THAT(program.seen(), ElementsAre("key-38", "key+38", "key-38"));
}

TEST(Input, LeavesTheRepetitionOfKeysToEverybodyElse) {
    test::Display display;
    test::Program program;
    test::Hands person;
    const auto repeats = [&](auto press) {
        std::ptrdiff_t presses = 0;
        program.seen();
        press(true);
        const bool repeated =
            test::soon([&] { return (presses += std::ranges::count(program.seen(), "key+38")) > 1; }, 5s);
        press(false);
        return repeated;
    };
    const auto by_hand = [&](bool down) { person.key(38, down); };
    person.key(38, true), person.key(38, false);
    inject({PointerStep{1, 1}});
    EXPECT_TRUE(repeats(by_hand)) << "while a specialist moves the pointer";
    inject({KeyStep{'A', true}, KeyStep{'A', false}});
    rest_hand();
    const auto link = x11::open_xlib();
    EXPECT_TRUE(repeats([&](bool down) {  // such as a keyboard on the screen
        XTestFakeKeyEvent(link.get(), 38, down, 0);
        XSync(link.get(), False);
    }));
}

TEST(Input, UsesTheLayoutOfThePersonsKeyboard) {
    test::Display display;
    test::Program program;
    ASSERT_EQ(system(("setxkbmap -layout fr -device " + std::to_string(test::Hands().keyboard())).c_str()), 0);
    inject({KeyStep{'Q', true}, KeyStep{'Q', false}});
    EXPECT_THAT(program.seen(), ElementsAre("key+38", "key-38"));
    auto shown = x11::open_xlib();
    EXPECT_EQ(XkbKeycodeToKeysym(shown.get(), 24, 0, 0), KeySym('a'));
}

// What a program makes of a key: it looks it up by the event's state.
std::vector<KeySym> typed(test::Program& program, x11::Xlib& display) {
    program.settle();
    std::vector<KeySym> symbols;
    while (auto* event = xcb_poll_for_event(program)) {
        auto* key = reinterpret_cast<xcb_key_press_event_t*>(event);
        KeySym symbol = 0;
        unsigned consumed;
        XkbLookupKeySym(display.get(), key->detail, key->state, &consumed, &symbol);
        if (key->response_type == XCB_KEY_PRESS) symbols.push_back(symbol);
        free(event);
    }
    return symbols;
}

TEST(Input, TypesWhatTheKeyGivesInTheLayoutOfThisPc) {
    // The codes are what Windows reports of the specialist's keys, whatever his own layout is.
    constexpr std::uint16_t ctrl = 0xa2, alt_gr = 0xa5;
    const struct {
        const char* layout;
        std::vector<std::uint16_t> keys;  // pressed together when they begin with AltGr
        std::vector<KeySym> symbols;
    } cases[] = {
        {"us", {'Z', 'Y', 'Q', 'M', '1', 0xba, 0xc0}, {'z', 'y', 'q', 'm', '1', ';', '`'}},
        {"de", {'Z', 'Y', 'Q', 'M', '1', 0xba, 0xc0, 0xbf}, {'z', 'y', 'q', 'm', '1', 0xfc, 0xf6, '#'}},
        {"fr", {'Z', 'Y', 'Q', 'M', '1', 0xba, 0xc0, 0xdf}, {'z', 'y', 'q', 'm', '&', '$', 0xf9, '!'}},
        {"ru", {'Q', 'Z', 0xba}, {XK_Cyrillic_shorti, XK_Cyrillic_ya, XK_Cyrillic_zhe}},
        {"gb", {0xdc, 0xde, 0xc0}, {'\\', '#', '\''}},
        {"se", {0xbb, 0xdd, 0xc0}, {'+', 0xe5, 0xf6}},
        {"de", {ctrl, alt_gr, ctrl, alt_gr, 'Q'}, {XK_Control_L, XK_ISO_Level3_Shift, '@'}},
        {"us", {ctrl, alt_gr, 'Q'}, {XK_Control_L, XK_Alt_R, 'q'}},
        {"us", {0x5b, 0x5b, 'E', 'E'}, {XK_Super_L, 'e', 'e'}},
        {"br", {0xc1, 0xbf, 0xc2}, {'/', ';', XK_KP_Decimal}},
        {"us", {0xc1, 0xb3, 0xa6}, {'/', XF86XK_AudioPlay, XF86XK_Back}},
        {"de", {0xc1}, {XK_KP_Divide}},
    };
    test::Display display;
    test::Program program;
    for (const auto& [layout, keys, symbols] : cases) {
        ASSERT_EQ(system(("setxkbmap " + std::string(layout)).c_str()), 0);
        auto link = x11::open_xlib();
        typed(program, link);
        for (const bool down : {true, false})
            for (const auto key : keys) inject({KeyStep{key, down}});
        EXPECT_EQ(typed(program, link), symbols) << layout;
    }
    // Of several layouts the one in use counts.
    ASSERT_EQ(system("setxkbmap us,de"), 0);
    auto link = x11::open_xlib();
    for (const auto& [group, seen] : {std::pair(0, "key+52"), {1, "key+29"}}) {
        XkbLockGroup(link.get(), XkbUseCoreKbd, group);
        XSync(link.get(), False);
        program.seen();
        inject({KeyStep{'Z', true}, KeyStep{'Z', false}});
        EXPECT_EQ(program.seen().front(), seen);
    }
}

TEST(Input, TypesTheDigitsOfTheNumericPadWhateverNumLockSays) {
    test::Display display;
    test::Program program;
    auto link = x11::open_xlib();
    const auto digits = [&] {
        inject({KeyStep{0x61, true}, KeyStep{0x61, false}, KeyStep{0x6e, true}, KeyStep{0x6e, false}});
        return typed(program, link);
    };
    EXPECT_THAT(digits(), ElementsAre(XK_KP_1, XK_KP_Decimal));
    test::Hands person;
    person.key(87, true);
    person.key(87, false);
    EXPECT_THAT(typed(program, link), ElementsAre(XK_KP_End)) << "for the person nothing changed";
    inject({KeyStep{0x90, true}, KeyStep{0x90, false}});
    typed(program, link);
    EXPECT_THAT(digits(), ElementsAre(XK_KP_1, XK_KP_Decimal));
    person.key(87, true);
    person.key(87, false);
    EXPECT_THAT(typed(program, link), ElementsAre(XK_KP_1));
}

TEST(Input, WhatAnEndedProcessHeldIsLetGo) {
    test::Display display;
    test::Program program;
    if (pid_t child = fork(); !child) {
        inject({KeyStep{0xa2, true}, PointerStep{0, 0, 0, 1, true}});
        _exit(0);
    } else {
        waitpid(child, nullptr, 0);
    }
    EXPECT_THAT(program.seen(), ElementsAre("key+37", "button+1"));
    inject({KeyStep{'A', true}, PointerStep{0, 0, 0, 2, true}});
    program.seen();
    EXPECT_EQ(release_left_over(), 2u);
    EXPECT_THAT(program.seen(), testing::UnorderedElementsAre("key-37", "button-1"));
    EXPECT_EQ(release_left_over(), 0u) << "this process still holds its own";
}

TEST(Input, ThePersonsDevicesStandStillWhileBlocked) {
    test::Display display;
    test::Program program;
    test::Hands person;
    person.key(50, true);
    person.button(1, true);
    EXPECT_THAT(program.seen(), ElementsAre("key+50", "button+1"));
    auto block = LocalInputBlock::start();
    ASSERT_TRUE(block);
    EXPECT_THAT(program.seen(), testing::UnorderedElementsAre("key-50", "button-1"));
    person.key(38, true);
    person.key(38, false);
    person.button(1, true);
    person.button(1, false);
    EXPECT_THAT(program.seen(), IsEmpty());
    EXPECT_TRUE((*block)->renew());
    inject({KeyStep{'A', true}, KeyStep{'A', false}});
    EXPECT_THAT(program.seen(), ElementsAre("key+38", "key-38"));

    constexpr int control = 37, alt = 64, del = 119;
    inject({KeyStep{0xa2, true}, KeyStep{0xa4, true}});
    person.key(del, true);
    person.key(del, false);
    EXPECT_TRUE((*block)->renew());
    EXPECT_FALSE((*block)->taken_back()) << "the specialist's hand held Ctrl and Alt";
    inject({KeyStep{0xa2, false}, KeyStep{0xa4, false}});
    program.seen();
    for (const int key : {control, alt, del}) person.key(key, true);
    for (const int key : {del, alt, control}) person.key(key, false);
    EXPECT_TRUE((*block)->renew());
    EXPECT_TRUE((*block)->taken_back());
    EXPECT_THAT(program.seen(), IsEmpty());
    block->reset();
    person.key(38, true);
    person.key(38, false);
    EXPECT_THAT(program.seen(), ElementsAre("key+38", "key-38"));
}

TEST(Input, ThePersonIsHeardWhoeverGetsTheKeys) {
    test::Display display;
    test::Program program;
    test::Hands person;
    OwnKeyboard keyboard;
    EXPECT_TRUE(OwnKeyboard::can_be_heard());
    const KeyStep by_specialist[]{{0xa2, true},  {0xa4, true},  {0x2e, true},
                                  {0x2e, false}, {0xa4, false}, {0xa2, false}};
    for (const auto& step : by_specialist) inject(std::array<InputStep, 1>{step});
    EXPECT_FALSE(keyboard.called());
    constexpr int control = 37, alt = 64, del = 119;
    for (const int key : {control, alt, del}) person.key(key, true);
    for (const int key : {del, alt, control}) person.key(key, false);
    EXPECT_TRUE(keyboard.called());
    EXPECT_FALSE(keyboard.called());
}

// Many desktops end the session, or switch the PC off, by the same keys.
TEST(Input, TheDesktopDoesntGetThePersonsCall) {
    test::Display display;
    test::Program desktop;
    test::Hands person;
    std::optional<OwnKeyboard> before(std::in_place);  // has the keys as long as it lives
    EXPECT_FALSE(before->called());
    OwnKeyboard keyboard;
    EXPECT_FALSE(keyboard.called());
    constexpr int control = 37, alt = 64, del = 119, caps_lock = 66, num_lock = 77;
    const auto call = [&] {
        bool called = false;
        for (const int key : {control, alt, del}) person.key(key, true), called |= keyboard.called();
        for (const int key : {alt, control, del}) person.key(key, false), called |= keyboard.called();
        std::vector<std::string> seen;
        test::soon([&] {  // what the display tells may be on its way
            called |= keyboard.called();
            std::ranges::copy(desktop.seen(), std::back_inserter(seen));
            return called && std::ranges::count(seen, "key-37") && std::ranges::count(seen, "key-64");
        });
        EXPECT_TRUE(called);
        return seen;
    };
    before.reset();
    EXPECT_TRUE(test::soon([&] {
        advance_clock(1s);
        EXPECT_FALSE(keyboard.called());
        return !std::ranges::count(call(), "key+119");
    }));
    for (const int lock : {0, caps_lock, num_lock}) {
        if (lock) person.key(lock, true), person.key(lock, false);
        const auto seen = call();
        EXPECT_THAT(seen, testing::Not(testing::Contains("key+119"))) << lock;
        EXPECT_THAT(seen, testing::IsSupersetOf({"key-37", "key-64"})) << "else they stay down";
    }
}

TEST(Input, IsRefusedWithoutADisplay) {
    auto display = std::make_unique<test::Display>();
    EXPECT_EQ(inject({KeyStep{'A', false}}).accepted, 1u);
    display->stop();
    EXPECT_EQ(inject({KeyStep{'A', false}}).accepted, 0u);
    EXPECT_FALSE(LocalInputBlock::start());
    EXPECT_EQ(release_left_over(), 0u);
    display = nullptr;
    display = std::make_unique<test::Display>();
    EXPECT_EQ(inject({KeyStep{'A', false}}).accepted, 1u);
}

TEST(Xlib, AnyThreadClosesADisplayThatEndedUnderAnother) {
    test::Display display(320, 240);
    auto link = x11::open_xlib();
    display.stop();
    std::thread([&] { XSync(link.get(), False); }).join();
    EXPECT_FALSE(x11::alive(link.get()));
    link = nullptr;  // must not wait for ever
}

}  // namespace
}  // namespace qz::platform
