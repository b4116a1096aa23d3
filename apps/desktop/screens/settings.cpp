#include "desktop/screens/settings.h"

namespace qz::desktop {

using namespace ui;

void card(Ui& ui, Icon icon, const Text& title, const Text& subtitle, const Content& content) {
    Frame frame = panel_frame();
    frame.margin = {16, 16, 16, 16};
    ui.part(title.source(), [&] {
        ui.frame(frame, [&] {
            section_header(ui, icon, title, subtitle);
            ui.space(4);
            content();
        });
    });
}

void settings_screen(Ui& ui, const WindowState& state, View& view) {
    struct Page {
        const char* name;
        Tab tab;
        DrawScreen* draw;
    };
    const Page pages[]{{"general", {Icon::gear, "Общие"}, general_tab},
                       {"access", {Icon::lock, "Доступ"}, access_tab},
                       {"files", {Icon::folder, "Файлы"}, files_tab},
                       {"network", {Icon::globe, "Сеть"}, network_tab},
                       {"about", {Icon::info, "О программе"}, about_tab}};
    ui.row([&] {
        if (button(ui, {.kind = ButtonKind::quiet,
                        .icon = Icon::back,
                        .height = 34,
                        .name = "back",
                        .hint = "К главному экрану"}))
            view.done.go_to = Screen::main;
        std::vector<Tab> tabs;
        for (const Page& page : pages) tabs.push_back(page.tab);
        if (const auto chosen = tab_bar(ui, tabs, int(view.tab))) view.tab = SettingsTab(*chosen);
    });
    ui.space(8);
    const Page& page = pages[std::size_t(view.tab)];
    screen(ui, page.name, [&] {
        ui.scroll({.name = "cards", .shade = palette().window_bg}, [&] {
            ui.gap = 12;
            page.draw(ui, state, view);
            ui.space(14);
        });
    });
}

}  // namespace qz::desktop
