// This PC's number, whether others can reach it, and who asks to be let in.
#include <algorithm>
#include <cmath>

#include "desktop/screens/screens.h"
#include "ui/kit.h"

namespace qz::desktop {
namespace {

using namespace ui;

void number_card(Ui& ui, const WindowState& state, View& view) {
    ui.frame(panel_frame(), [&] {
        section_header(ui, Icon::monitor, "Номер этого ПК");
        ui.space(4);
        ui.row([&] {
            number_display(ui, state.number);
            ui.spring();
            const std::string number = group_number(state.number);
            copy_button(ui, {.copied = number, .name = "Копировать номер", .enabled = !number.empty()}, view.status);
        });
        if (state.linked)
            label(ui, state.number.empty() ? "Ожидание номера от сервера" : "Назовите этот номер специалисту", note());
        ui.space(4);
        if (!state.linked)
            status_chip(ui, of_service(state.link_text), Tone::warning);
        else if (state.server_online)
            status_chip(ui, "На связи с сервером", Tone::success);
        else
            status_chip(ui, "Сервер недоступен · возможен вход по IP", Tone::danger);
    });
}

void request_card(Ui& ui, const Request& request, const WindowState& state, View& view) {
    const double left = std::chrono::duration<double>(request.declined_at - Clock::now()).count();
    const int seconds = int(std::ceil(std::clamp(left, 0.0, 60.0)));
    ui.window.repaint_after(0.2);
    ui.take_key(Qt::Key_Return);  // lets nobody in
    Frame frame = panel_frame();
    frame.border = palette().accent;
    ui.frame(frame, [&] {
        label(ui, "Входящий запрос", {.font = {13}, .colour = palette().accent_text});
        const std::string name = request.name.empty() ? std::string(text::tr("Специалист")) : request.name;
        label(ui, filled("{} {}", text::tr("Подключается"), name),
              {.font = {18, Weight::medium}, .colour = palette().text_strong});
        const std::string from = request.lan ? request.address : group_number(request.number);
        if (!from.empty()) label(ui, as_is(from), note());
        ui.space(4);
        const double half = (ui.width() - ui.gap) / 2;
        ui.row([&] {
            if (button(ui, {.text = "Разрешить",
                            .kind = ButtonKind::primary,
                            .enabled = state.linked,
                            .width = half,
                            .name = "allow"}))
                view.done.answers.push_back(command::ConsentAnswer{request.id, true, 0});
            if (button(ui, {.text = filled("{} ({} с)", text::tr("Отклонить"), seconds),
                            .kind = ButtonKind::danger_outline,
                            .enabled = state.linked,
                            .width = half,
                            .name = "deny"}))
                view.done.answers.push_back(command::ConsentAnswer{request.id, false, 0});
        });
    });
}

}  // namespace

void main_screen(Ui& ui, const WindowState& state, View& view) {
    ui.gap = 12;
    if (!state.requests.empty()) request_card(ui, state.requests.front(), state, view);
    number_card(ui, state, view);
}

}  // namespace qz::desktop
