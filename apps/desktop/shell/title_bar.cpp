#include "desktop/shell/title_bar.h"

#include <QWindow>

#include "ui/kit.h"

namespace qz::desktop {
namespace {

using namespace ui;

constexpr double height = 52, button_height = 34, buttons_width = 92;

const char* name_of(Theme theme) {
    return theme == Theme::light ? "Светлая" : theme == Theme::dark ? "Тёмная" : "Как в системе";
}

bool brand(Ui& ui, bool leads_home) {
    return pressable(ui, {.name = "home", .label = "На главную", .hint = "На главную", .enabled = leads_home},
                     {.radius = 4, .margin = {0, 0, 0, 0}, .narrow = true}, [&] {
                         ui.row([&] {
                             ui.gap = 4;
                             draw_picture(ui.painter(), ui.take({26, 26}), Picture::logo);
                             label(ui, as_is("Q-Zandrel"),
                                   {.font = {16, Weight::bold}, .colour = palette().text_strong});
                             pill(ui, as_is("Client"), palette().accent_text, palette().accent_soft);
                         });
                     });
}

}  // namespace

BarClick title_bar(Ui& ui, Screen screen, bool has_end) {
    BarClick click = BarClick::none;
    const auto chosen = [&](bool clicked, BarClick meaning) {
        if (clicked) click = meaning;
    };
    const Text title = "Заголовок окна";
    const QRectF bar(ui.room().topLeft(), QSizeF(ui.width(), height));
    const Item area{.role = QAccessible::TitleBar, .label = title.shown()};
    if (ui.interact("drag", bar, area).drag_started) ui.window.windowHandle()->startSystemMove();
    ui.frame({.fill = palette().surface, .radius = 0, .margin = {16, 9, 0, 9}, .height = height}, [&] {
        ui.row([&] {
            chosen(brand(ui, screen != Screen::agreement), BarClick::home);
            ui.spring();
            ui.gap = 4;
            if (has_end)
                chosen(button(ui, {.text = "Завершить",
                                   .kind = ButtonKind::danger,
                                   .height = 30,
                                   .name = "end",
                                   .hint = "Завершить сеанс",
                                   .font = {13, Weight::bold}}),
                       BarClick::end);
            if (screen == Screen::main || screen == Screen::settings) {  // not in the first steps
                if (!has_end) chosen(top_bar_button(ui, "news", Icon::sparkle, "Что нового"), BarClick::news);
                chosen(top_bar_button(ui, "settings", Icon::gear, "Настройки (Ctrl+,)", screen == Screen::settings),
                       BarClick::settings);
            }
            const auto now = filled("{}: {}", text::tr("Тема"), text::tr(name_of(theme())));
            chosen(top_bar_button(ui, "theme", dark_mode() ? Icon::moon : Icon::sun, now), BarClick::theme);
            ui.space(4);
            ui.take({buttons_width, button_height});
        });
    });
    return click;
}

WindowClick window_buttons(Ui& ui) {
    WindowClick click = WindowClick::none;
    const double width = double(ui.window.width()) / ui.window.zoom;
    ui.over("window buttons", {width - buttons_width - 1, (height - button_height) / 2, buttons_width, button_height},
            [&] {
                ui.row([&] {
                    ui.gap = 0;
                    if (title_button(ui, TitleButton::minimize, button_height)) click = WindowClick::minimize;
                    if (title_button(ui, TitleButton::close, button_height)) click = WindowClick::close;
                });
            });
    return click;
}

}  // namespace qz::desktop
