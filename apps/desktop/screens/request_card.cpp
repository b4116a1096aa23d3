// The question whether a specialist may come in. Only a click or Space on a button lets him: Enter, which a person may
// be typing for something else, does nothing here.
#include <algorithm>
#include <cmath>

#include "desktop/screens/main_screen.h"
#include "desktop/screens/specialist.h"
#include "proto/policy.h"
#include "ui/kit.h"

namespace qz::desktop {
namespace {

using namespace ui;
namespace policy = proto::policy;

// The second click of a double click must not let in the one who asks next.
constexpr auto double_click = 500ms;

void code_card(Ui& ui, const Request& request, const WindowState& state) {
    const Palette& colours = palette();
    const auto code = state.check_codes.find(request.lan ? request.address : request.number);
    if (code != state.check_codes.end() && code->second.empty())
        return warning_note(ui, "Не защищено от подмены: кода сверки нет");
    ui.frame({.fill = colours.accent_soft, .border = colours.accent, .radius = 6, .margin = {12, 8, 12, 8}}, [&] {
        ui.gap = 4;
        ui.row([&] {
            label(ui, "Код сверки:", {.font = {13.5}, .colour = colours.accent_text});
            label(ui, code == state.check_codes.end() ? "вычисление ключей…" : as_is(spaced_code(code->second)),
                  {.font = {20, Weight::medium}, .colour = colours.accent_text});
        });
        label(ui, "Сверьте код со специалистом. Пока вы не ответили, экран не виден.",
              {.font = {13}, .colour = colours.accent_text});
    });
}

// Returns the mask that was chosen when the person allows it.
std::optional<std::uint32_t> rights_choice(Ui& ui, bool enabled) {
    using enum policy::Right;
    std::uint32_t& rights = ui.keep<std::uint32_t>("rights", view | control | files | clipboard);
    const auto box = [&](const Text& text, std::uint32_t right, double width) {
        const bool on = right == no_sound ? !(rights & right) : rights & right;
        ui.column(width, [&] {
            if (check_row(ui, text, on, enabled)) rights ^= right;
        });
    };
    bool chosen = false;
    Frame frame = panel_frame();
    frame.margin = {16, 16, 16, 16};
    ui.frame(frame, [&] {
        ui.gap = 4;
        const double half = (ui.width() - ui.gap) / 2;
        ui.row([&] {
            box("Мышь и клавиатура", control, half);
            box("Буфер обмена", clipboard, half);
        });
        ui.row([&] {
            box("Файлы", files, half);
            box("Звук", no_sound, half);
        });
        ui.space(4);
        ui.row([&] {
            label(ui, "Esc — отклонить запрос", caption());
            ui.spring();
            chosen = button(ui, {.text = "Разрешить выбранное", .enabled = enabled, .height = 36, .name = "custom"});
        });
    });
    return chosen ? std::optional(rights) : std::nullopt;
}

}  // namespace

std::string spaced_code(std::string_view code) {
    return code.size() == 6 ? std::string(code.substr(0, 3)) + " " + std::string(code.substr(3)) : std::string(code);
}

void request_card(Ui& ui, const Request& request, const WindowState& state, View& view) {
    const double left = std::chrono::duration<double>(request.declined_at - Clock::now()).count();
    const int seconds = int(std::ceil(std::clamp(left, 0.0, 60.0)));
    ui.window.repaint_after(0.2);
    ui.take_key(Qt::Key_Return);
    const bool escape = ui.take_key(Qt::Key_Escape);

    Instant& answered_at = ui.keep<Instant>("answered at");
    std::optional<Answer> answer;
    ui.part(request.id, [&] {
        Frame frame = panel_frame();
        frame.border = palette().accent;
        frame.border_width = 1.5;
        frame.margin = {16, 16, 16, 16};
        ui.frame(frame, [&] {
            label(ui, "Входящий запрос", {.font = {13}, .colour = palette().accent_text});
            label(ui, filled("{} {}", text::tr("Подключается"), specialist_name(request.name)),
                  {.font = {18, Weight::medium}, .colour = palette().text_strong});
            const std::string from = request.lan ? request.address : group_number(request.number);
            const std::string_view road = text::tr(request.lan ? "Локальная сеть" : "Через сервер");
            label(ui, from.empty() ? as_is(road) : filled("{} · {}", road, from), note());
            if (!request.invited.empty()) label(ui, as_is(text::tr_message(request.invited)), note());
            ui.space(2);
            code_card(ui, request, state);
            ui.space(4);
            if (!state.linked) label(ui, "Восстанавливаем связь со службой…", {.colour = palette().warning});
            if (button(ui, {.text = "Разрешить управление",
                            .kind = ButtonKind::primary,
                            .enabled = state.linked,
                            .width = ui.width(),
                            .height = 46,
                            .name = "allow",
                            .font = {16, Weight::bold}}))
                answer = command::ConsentAnswer{request.id, true, 0};
            ui.row([&] {
                const double half = (ui.width() - ui.gap) / 2;
                if (button(ui,
                           {.text = "Только просмотр", .enabled = state.linked, .width = half, .name = "view-only"}))
                    answer = command::ConsentAnswer{request.id, true, 1};
                if (button(ui, {.text = filled("{} ({} с)", text::tr("Отклонить"), seconds),
                                .kind = ButtonKind::danger_outline,
                                .enabled = state.linked,
                                .width = half,
                                .name = "deny"}))
                    answer = command::ConsentAnswer{request.id, false, 0};
            });
        });
        if (const auto rights = rights_choice(ui, state.linked))
            answer = command::ConsentMask{request.id, true, *rights};
    });
    if (answer && elapsed(answered_at) < double_click) answer.reset();
    if (escape) answer = command::ConsentAnswer{request.id, false, 0};
    if (!answer || !state.linked) return;
    answered_at = Clock::now();
    view.done.answer = std::move(answer);
}

}  // namespace qz::desktop
