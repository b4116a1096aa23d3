// This PC's number and who can reach it; or who asks to be let in, and who works here.
#include "desktop/screens/main_screen.h"

#include "desktop/screens/screens.h"
#include "ui/kit.h"

namespace qz::desktop {

using namespace ui;

namespace {

constexpr double least_chat = 170, least_tiles = 64;  // what is lower can't be used

Frame slim_frame() {
    return {.fill = palette().surface, .border = palette().border, .radius = 6, .margin = {12, 6, 12, 6}};
}

void ended_note(Ui& ui, View& view) {
    ui.frame(slim_frame(), [&] {
        ui.row([&] {
            icon(ui, Icon::lock);
            label(ui, "Сеанс завершён · доступ закрыт", {.font = {13}});
            ui.spring();
            if (button(ui, {.text = "Скрыть", .kind = ButtonKind::link, .height = 28, .name = "hide-ended"}))
                view.done.hid_session_ended = true;
        });
    });
}

void idle(Ui& ui, const WindowState& state, View& view) {
    number_card(ui, state, view);
    if (state.linked && view.installation.unfinished())
        ui.frame(slim_frame(), [&] { unfinished_installation(ui, {}, view); });
    if (state.session_ended) ended_note(ui, view);
    local_network_card(ui, state, view);
    access_card(ui, state, view);
    if (ui.height() >= least_tiles) support_tiles(ui, view);
}

void busy(Ui& ui, const WindowState& state, View& view) {
    if (!state.requests.empty())
        return ui.scroll({.name = "request", .shade = palette().window_bg}, [&] {
            ui.gap = 12;
            request_card(ui, state.requests.front(), state, view);
            if (!state.sessions.empty()) session_panel(ui, state, view);
        });
    own_number_line(ui, state.number, view.status);
    session_panel(ui, state, view);
    if (ui.height() >= least_chat) chat_panel(ui, state, view);
}

}  // namespace

void main_screen(Ui& ui, const WindowState& state, View& view) {
    ui.gap = 12;
    if (state.requests.empty() && state.sessions.empty())
        idle(ui, state, view);
    else
        busy(ui, state, view);
}

}  // namespace qz::desktop
