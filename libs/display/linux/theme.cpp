#include "display/theme.h"

#include <cstring>
#include <string_view>

#include "display/linux/x11.h"

namespace qz::platform {
namespace {

// The settings that a desktop keeps for all programs stand one behind the other. Each has its name and a number, filled
// up to 4 bytes, before its value: a text behind its length.
std::string theme_in(std::string_view settings) {
    constexpr std::size_t before_value = 16 + 4;
    const auto name = settings.find("Net/ThemeName");
    std::uint32_t length = 0;
    if (name == settings.npos || settings.size() < name + before_value + sizeof length) return {};
    settings.remove_prefix(name + before_value);
    std::memcpy(&length, settings.data(), sizeof length);
    return std::string(settings.substr(sizeof length, length));
}

}  // namespace

struct DesktopTheme::Link : x11::Connection {
    void hear(xcb_window_t window, std::uint32_t events) const {
        xcb_change_window_attributes(*this, window, XCB_CW_EVENT_MASK, &events);
    }
    bool has_heard() const {
        bool heard = false;
        while (x11::Owned<xcb_generic_event_t>(xcb_poll_for_event(*this))) heard = true;
        return heard;
    }
};

DesktopTheme::DesktopTheme() : link_(std::make_unique<Link>()) {
    if (link_->alive()) link_->hear(link_->root(), XCB_EVENT_MASK_STRUCTURE_NOTIFY);  // who keeps the settings says so
}
DesktopTheme::~DesktopTheme() = default;

int DesktopTheme::news() const { return link_->alive() ? xcb_get_file_descriptor(*link_) : -1; }

std::string DesktopTheme::name() {
    std::string name;
    while (link_->alive()) {
        const auto keeper = x11::answer(*link_, xcb_get_selection_owner_reply,
                                        xcb_get_selection_owner(*link_, link_->atom("_XSETTINGS_S0")));
        const xcb_window_t window = keeper ? keeper->owner : XCB_NONE;
        if (window) link_->hear(window, XCB_EVENT_MASK_PROPERTY_CHANGE);
        name = window ? theme_in(link_->text(window, "_XSETTINGS_SETTINGS")) : "";
        if (!link_->has_heard()) break;
    }
    return name;
}

}  // namespace qz::platform
