#include "display/theme.h"

#include <gtest/gtest.h>
#include <poll.h>

#include "support/display.h"

namespace qz::platform {
namespace {

using namespace std::string_literals;

// Byte order, a number, how many; then a number, Gtk/FontName and the theme.
std::string settings(const std::string& theme) {
    const auto filled = [](std::string text) { return text.append((4 - text.size() % 4) % 4, '\0'); };
    return "\0\0\0\0\7\0\0\0\3\0\0\0"s + "\0\0\7\0Xft/DPI\0\1\0\0\0\0\x80\1\0"s +
           "\1\0\x0c\0Gtk/FontName\1\0\0\0\6\0\0\0Sans 9\0\0"s + "\1\0\x0d\0Net/ThemeName\0\0\0\7\0\0\0"s +
           char(theme.size()) + "\0\0\0"s + filled(theme);
}

TEST(DesktopTheme, IsFollowedByItsName) {
    test::Display display;
    DesktopTheme theme;
    EXPECT_EQ(theme.name(), "");
    const auto news = [&] {
        pollfd socket{theme.news(), POLLIN, 0};
        return poll(&socket, 1, 20000) == 1;
    };
    std::optional<test::Visitor> desktop;
    xcb_window_t keeper = 0;
    const auto tell = [&](const std::string& name) {
        const auto text = settings(name);
        const auto atom = [&](const char* name) { return x11::Connection().atom(name); };
        xcb_change_property(*desktop, XCB_PROP_MODE_REPLACE, keeper, atom("_XSETTINGS_SETTINGS"),
                            atom("_XSETTINGS_SETTINGS"), 8, std::uint32_t(text.size()), text.data());
        xcb_set_selection_owner(*desktop, keeper, atom("_XSETTINGS_S0"), XCB_CURRENT_TIME);
        desktop->settle();
    };
    for (const std::string first : {"Adwaita", "Mint-Y"}) {  // the second desktop begins anew
        desktop.emplace();
        keeper = desktop->window(0, 0, 1, 1, 0);
        tell(first);
        xcb_client_message_event_t here{.response_type = XCB_CLIENT_MESSAGE, .format = 32, .window = desktop->root()};
        xcb_send_event(*desktop, false, desktop->root(), XCB_EVENT_MASK_STRUCTURE_NOTIFY,
                       reinterpret_cast<const char*>(&here));
        desktop->settle();
        EXPECT_TRUE(news());
        EXPECT_EQ(theme.name(), first);
        tell("Mint-Y-Dark");
        EXPECT_TRUE(news());
        EXPECT_EQ(theme.name(), "Mint-Y-Dark");
    }
}

}  // namespace
}  // namespace qz::platform
