// Who works on this PC, since when and how, and the button that ends it.
#include <fmt/format.h>

#include <algorithm>

#include "desktop/screens/main_screen.h"
#include "desktop/screens/specialist.h"
#include "display/input.h"
#include "proto/policy.h"
#include "ui/kit.h"

namespace qz::desktop {
namespace {

using namespace ui;

constexpr auto closes_soon_for = 70s;  // after the service's warning
constexpr double least_window = 460;   // for panel and chat

bool any_may(const std::vector<Session>& sessions, proto::policy::Action action) {
    return std::ranges::any_of(sessions, [=](const Session& session) { return allows(session.rights, action); });
}

Text what_happens(const std::vector<Session>& sessions) {
    if (std::ranges::all_of(sessions, &Session::away)) return "Ждём связи со специалистом";
    const auto does = text::tr(any_may(sessions, proto::policy::Action::control)            ? "управляет экраном"
                               : std::ranges::all_of(sessions, &Session::only_brings_files) ? "передаёт файл"
                                                                                            : "просматривает экран");
    const auto specialist = text::tr("Специалист");
    if (sessions.size() == 1) return filled("{} {}", specialist, does);
    return filled("{} {} · {} {}", specialist, does, text::tr("всего"), sessions.size());
}

Text protection(const WindowState& state) {
    const bool lan = std::ranges::all_of(state.sessions, &Session::lan);
    const auto road = text::tr(lan ? "Защищено (локальная сеть)" : "Защищено (через сервер)");
    const auto& first = state.sessions.front().id;
    if (state.sessions.size() > 1 || state.code_to_compare(first)) return as_is(road);
    return filled("{} · {}: {}", road, text::tr("Код сверки"), spaced_code(state.check_codes.at(first).digits));
}

}  // namespace

std::string duration_text(Clock::duration time) {
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(time).count();
    const auto minutes = fmt::format("{:02}:{:02}", seconds / 60 % 60, seconds % 60);
    return seconds < 3600 ? minutes : fmt::format("{}:{}", seconds / 3600, minutes);
}

bool panel_can_hide(const Ui& ui, const WindowState& state) {
    return !state.requests.empty() || state.terminal || ui.window.height() < least_window * ui.window.zoom;
}

void session_panel(Ui& ui, const WindowState& state, View& view) {
    const Palette& colours = palette();
    const auto& sessions = state.sessions;
    ui.window.repaint_after(1);
    ui.frame({.fill = colours.success_soft, .border = faded(colours.success, 0.25), .margin = {16, 12, 16, 14}}, [&] {
        ui.row([&] {
            if (state.linked)
                status_chip(ui, filled("{} · {}", text::tr("Сеанс"), duration_text(elapsed(state.in_session_since))),
                            Tone::success);
            else
                label(ui, "Состояние сеанса неизвестно", {.font = {13}, .colour = colours.text_strong});
            ui.spring();
            if (state.linked && panel_can_hide(ui, state)) return;
            bool ends = false;
            ui.first_by_tab([&] {  // he may keep the mouse from the person
                ends = button(ui, {.text = sessions.size() == 1 ? "Завершить" : "Завершить все",
                                   .kind = ButtonKind::danger,
                                   .enabled = state.linked,
                                   .name = "end"});
            });
            if (!ends) return;
            for (const Session& session : sessions)
                view.done.send({.command = command::Hangup{session.id},
                                .unsent = "Не удалось отправить завершение: нет связи со службой — повторите, когда "
                                          "она восстановится"});
        });
        const Style title{.font = {16, Weight::medium}, .colour = colours.text_strong};
        if (!state.linked) return label(ui, "Восстанавливаем связь со службой…", title);
        if (state.unseen.empty())
            label(ui, what_happens(sessions), title);
        else
            ui.part(sessions.front().id, [&] {
                tell_once(ui, of_service(state.unseen));
                warning_note(ui, of_service(state.unseen));
            });
        for (const Session& session : sessions) {
            const auto who = specialist_line(session);
            label(ui, session.away && sessions.size() > 1 ? filled("{} · {}", who, text::tr("нет связи")) : as_is(who),
                  {.font = {14}, .colour = colours.text_strong, .cut = true});
            if (const auto* code = state.code_to_compare(session.id))
                ui.part(session.id, [&] { check_code(ui, code->digits, "Сверьте код со специалистом"); });
        }
        if (state.open_to_forgery())
            warning_note(ui, "Не защищено от подмены");
        else
            label(ui, protection(state), {.font = {13}, .colour = colours.success});
        ui.row([&] {
            if (state.recorded)
                pill(ui, "Идёт запись", colours.danger, colours.danger_soft);
            else
                pill(ui, "Без записи", colours.text_muted, colours.surface_sunken);
            ui.hinted(state.input_off ? own_input_off : "Ваши мышь и клавиатура работают", [&] {
                if (state.input_off)
                    pill(ui, "Ввод выключен", colours.warning, colours.warning_soft);
                else
                    pill(ui, "Ввод включён", colours.text_muted, colours.surface_sunken);
            });
            if (any_may(sessions, proto::policy::Action::terminal))
                pill(ui, "Команды разрешены", colours.warning, colours.warning_soft);
        });
        static const bool heard = platform::OwnKeyboard::can_be_heard();
        if (any_may(sessions, proto::policy::Action::control) && state.unseen.empty())
            label(ui,
                  heard ? "Мышь вас не слушается? Ctrl+Alt+Del остановит специалиста"
                        : "Мышь вас не слушается? Alt+Tab до этого окна, Tab до «Завершить», Пробел",
                  small_note());
        // Who came by a password that doesn't give control would get none the next time either.
        const bool only_views =
            !any_may(sessions, proto::policy::Action::control) && any_may(sessions, proto::policy::Action::view);
        if (only_views && state.unseen.empty() && allows(state.password_rights, proto::policy::Action::control))
            label(ui, "Нужно управление? Завершите сеанс и разрешите его, когда специалист подключится снова",
                  small_note());
        if (state.idle_since && elapsed(*state.idle_since) < closes_soon_for)
            label(ui, "Скоро завершится по бездействию", {.font = {13}, .colour = colours.warning});
    });
}

}  // namespace qz::desktop
