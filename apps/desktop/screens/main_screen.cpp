// This PC's number and who can reach it; or who asks to be let in, and who works here.
#include "desktop/screens/main_screen.h"

#include <fmt/chrono.h>

#include <algorithm>

#include "base/local_time.h"
#include "desktop/screens/screens.h"
#include "desktop/screens/specialist.h"
#include "ui/kit.h"

namespace qz::desktop {

using namespace ui;

namespace {

// Heights in the units of ui.height(). Below least_panel the sessions aren't drawn under a
// request, and below least_for_number the own number gives its line away.
constexpr double least_chat = 200,  // what is lower can't be used
    low_room = 340,                 // where it gets a page of its own
    least_panel = 60, least_for_number = 500;

Frame slim_frame() {
    return {.fill = palette().surface, .border = palette().border, .radius = 6, .margin = {12, 6, 12, 6}};
}

// The button only leaves a wish in view.done. The note is drawn for as long as state.session_ended
// holds.
void ended_note(Ui& ui, const WindowState& state, View& view) {
    ui.frame(slim_frame(), [&] {
        ui.row([&] {
            icon(ui, Icon::lock);
            label(ui, state.password_set ? "Сеанс завершён" : "Сеанс завершён · доступ закрыт", {.font = {13}});
            ui.spring();
            if (button(ui, {.text = "Скрыть", .kind = ButtonKind::link, .height = 28, .name = "hide-ended"}))
                view.done.hid_session_ended = true;
        });
    });
}

void missed_note(Ui& ui, const MissedRequest& request) {
    ui.frame(slim_frame(), [&] {
        ui.row([&] {
            icon(ui, Icon::clock, palette().warning);
            label(ui, filled("Пропущенный запрос: {}, {}", specialist_line(request), clock_text(request.at)),
                  {.font = {13, Weight::medium}, .colour = palette().text_strong});
        });
    });
}

// Who comes by password compares the code before he types that.
void code_of_newcomer(Ui& ui, const WindowState& state) {
    // Of several codes the one that runs out last wins. Those whose id has a session already are
    // passed over.
    const CheckCode* newest = nullptr;
    for (const auto& [id, code] : state.check_codes)
        if (state.code_to_compare(id) && !std::ranges::count(state.sessions, id, &Session::id) &&
            (!newest || newest->shown_until < code.shown_until))
            newest = &code;
    if (!newest) return;
    check_code(ui, newest->digits, "Специалист подключается по паролю доступа. Сверьте код с ним");
    // Draws again each second, so that a code goes when its time is up, though nothing else
    // happens.
    ui.window.repaint_after(1);
}

void idle(Ui& ui, const WindowState& state, View& view) {
    ui.scroll({.name = "idle", .shade = palette().window_bg}, [&] {
        ui.gap = 12;
        for (const MissedRequest& request : state.missed) missed_note(ui, request);
        code_of_newcomer(ui, state);
        number_card(ui, state, view);
        if (state.linked && view.installation.unfinished())
            ui.frame(slim_frame(), [&] { unfinished_installation(ui, {}, view); });
        if (state.session_ended) ended_note(ui, state, view);
        local_network_card(ui, state, view);
        access_card(ui, state, view);
        support_tiles(ui, view);
    });
}

// Needs a request or a session, as main_screen() sees to. A request comes before everything else
// and ends the drawing early.
void busy(Ui& ui, const WindowState& state, View& view) {
    if (!state.requests.empty()) {
        request_card(ui, state.requests.front(), state, view);
        if (!state.sessions.empty() && ui.height() >= least_panel)
            ui.scroll({.name = "others", .shade = palette().window_bg}, [&] { session_panel(ui, state, view); });
        return;
    }
    if (!state.terminal && ui.height() >= least_for_number) own_number_line(ui, state.number, view.status);
    const double room = ui.height();
    // Without requests there is at least one session, so front() is valid. A new question changes
    // this id, and the person sees it from its top even if he had scrolled down.
    const std::string about = state.terminal ? to_hex(state.terminal->request) : state.sessions.front().id;
    ui.scroll({.name = "session", .about = about, .shade = palette().window_bg}, [&] {
        ui.gap = 12;
        const double top = ui.room().top();
        if (state.terminal) terminal_question(ui, state, view);
        session_panel(ui, state, view);
        code_of_newcomer(ui, state);
        // The chat gets what is left of the window below the panels. With a room of 600 and 250
        // used it is 350 high; with 450 used the remaining 150 are raised to 200 and the page
        // scrolls. In a room of 300, which is below low_room, it takes the full 300.
        const double least = room < low_room ? room : least_chat;
        chat_panel(ui, state, view, std::max(top + room - ui.room().top(), least));
    });
}

}  // namespace

std::string clock_text(WallTime time) { return fmt::format("{:%H:%M}", local_time(time)); }

void main_screen(Ui& ui, const WindowState& state, View& view) {
    ui.gap = 12;
    if (state.requests.empty() && state.sessions.empty())
        idle(ui, state, view);
    else
        busy(ui, state, view);
}

}  // namespace qz::desktop
