// Debian's own desktop, GNOME on Wayland, without a screen. "./test wayland" installs one where there is none.
#include <gmock/gmock.h>

#include "support/gnome.h"
#include "support/installed.h"

using namespace qz;

namespace {

constexpr int width = 1280, height = 800;

// A program that fills the screen with a colour, and has the keyboard.
struct FullScreen {
    test::Visitor display;
    const xcb_window_t window = xcb_generate_id(display);

    explicit FullScreen(std::uint32_t colour) {
        const std::uint32_t values[] = {colour, XCB_EVENT_MASK_KEY_PRESS};
        xcb_create_window(display, XCB_COPY_FROM_PARENT, window, display.root(), 0, 0, width, height, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL | XCB_CW_EVENT_MASK,
                          values);
        const auto link = platform::x11::shared();
        const auto full = link->atom("_NET_WM_STATE_FULLSCREEN");
        xcb_change_property(display, XCB_PROP_MODE_REPLACE, window, link->atom("_NET_WM_STATE"), XCB_ATOM_ATOM, 32, 1,
                            &full);
        xcb_map_window(display, window);
        display.settle();
    }
    bool gets_key(std::uint8_t key) {
        while (platform::x11::Owned<xcb_generic_event_t> event{xcb_poll_for_event(display)})
            if ((event->response_type & 127) == XCB_KEY_PRESS &&
                reinterpret_cast<xcb_key_press_event_t*>(event.get())->detail == key)
                return true;
        return false;
    }
};

void press(test::Window& admin, std::uint16_t key) {
    for (const bool down : {true, false}) admin.send(command::Input{proto::input::Key{key, down}});
}

// The orange sign in GNOME's panel, which says that somebody watches: in 1/65535 of the screen.
std::optional<std::pair<std::uint16_t, std::uint16_t>> find_sign(test::Window& admin) {
    const auto picture = admin.wait_picture(2s);
    std::uint64_t x = 0, y = 0, count = 0;
    for (std::uint32_t row = 0; picture && row < 32; ++row)
        for (std::uint32_t column = 0; column < picture->width; ++column) {
            const auto* pixel = picture->pixels->data() + 4 * (row * picture->width + column);
            if (pixel[0] < 70 && pixel[1] > 110 && pixel[1] < 190 && pixel[2] > 170) x += column, y += row, ++count;
        }
    if (count < 100) return {};
    return std::pair(std::uint16_t(x / count * 65535 / width), std::uint16_t(y / count * 65535 / height));
}

TEST(Gnome, IsSeenAndSteeredUntilThePersonClicksOnItsSign) {
    if (!test::Gnome::installed()) GTEST_SKIP() << "no GNOME here: ./test wayland installs one";
    if (!test::Installed::possible()) GTEST_SKIP() << "needs root, and a system that allows namespaces";
    test::Logind logind;
    const test::Installed pc;
    logind.sign_in("2", pc.anna, "anna");
    test::Gnome gnome(pc.anna, width, height, [&](auto environment, const std::string& line) {
        return pc.start(std::move(environment), line, pc.anna);
    });
    if (!gnome.runs()) GTEST_SKIP() << "GNOME doesn't start here";
    gnome.start("sleep 1000");  // by which the service finds the desktop
    const test::Service specialist;
    const auto admin = specialist.window(Role::Admin);
    ASSERT_TRUE(pc.run_window(pc.anna, "SetAccessPassword \"open sesame\"\nwait Notice\n"));
    test::enter(*admin, pc.address());

    auto program = gnome.visit([] { return std::make_unique<FullScreen>(0x20c040); });
    EXPECT_TRUE(test::sees(*admin, 0x20c040));
    EXPECT_TRUE(test::soon([&] {
        press(*admin, 'A');
        return program->gets_key(38);
    }));
    program.reset();

    std::optional<std::pair<std::uint16_t, std::uint16_t>> sign;
    ASSERT_TRUE(test::soon([&] { return (sign = find_sign(*admin)).has_value(); }));
    for (const bool down : {true, false})
        admin->send(command::Input{proto::input::Button{1, down, sign->first, sign->second}});
    EXPECT_TRUE(admin->wait<event::SessionClosed>());
}

}  // namespace
