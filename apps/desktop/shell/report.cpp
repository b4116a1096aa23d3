// What a test is told of the window, besides its buttons and fields.
#include <fmt/format.h>

#include <algorithm>

#include "channel/events.h"
#include "channel/sentences.h"
#include "desktop/shell/client_window.h"
#include "ui/bridge.h"

namespace qz::desktop {
namespace {

std::string update_of(const WindowState& state) {
    using Notice = event::UpdateNotice;
    if (!state.update) return "none";
    switch (state.update->state) {
        case Notice::offer:
            return "available:" + state.update->version.value_or("");
        case Notice::downloading:
            return "downloading";
        case Notice::checking:
            return "verifying";
        case Notice::installing:
            return "applying";
        case Notice::failed:
            return "failed:" + state.update->note.value_or("");
    }
    return "latest";
}

std::string_view path_of(const WindowState& state) {
    if (state.sessions.empty()) return "unknown";
    if (std::ranges::any_of(state.sessions, &Session::lan)) return "lan";
    return state.path == sentence::road_relayed ? "relay" : state.path == sentence::road_direct ? "direct" : "unknown";
}

}  // namespace

std::string ClientWindow::report() const {
    constexpr const char* tabs[]{"general", "access", "files", "net", "about"};
    const bool settings = view_.screen == Screen::settings;
    return fmt::format(
        R"("app":"client","screen":"{}","tab":"{}","session":{},"live":{},"pending":{},"online":{},"path":"{}",)"
        R"("visible":{},"update":{},"status":{},"toast":{},"news":{},"chat_unread":{},"chat":{})",
        screen_names[std::size_t(view_.screen)], settings ? tabs[int(view_.tab)] : "", !state_.sessions.empty(),
        state_.sessions.size(), state_.requests.size(), state_.linked, path_of(state_), window_.isVisible(),
        ui::json_text(update_of(state_)), ui::json_text(state_.link_text),
        ui::json_text(view_.status.text().shown().toStdString()), view_.news, state_.unread,
        ui::json_text(state_.chat.empty() ? "" : state_.chat.back().text));
}

}  // namespace qz::desktop
