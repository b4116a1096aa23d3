#include "desktop/screens/settings.h"

#include <QProcess>

#include "proto/policy.h"
#include "records/state_files.h"

namespace qz::desktop {

using namespace ui;

void card(Ui& ui, Icon icon, const Text& title, const Text& subtitle, const Content& content) {
    Frame frame = panel_frame();
    frame.margin = {16, 16, 16, 16};
    ui.part(title.source(), [&] {
        ui.frame(frame, [&] {
            ui.gap = 8;
            section_header(ui, icon, title, subtitle);
            ui.space(4);
            content();
        });
    });
}

void show_if_looked_for(Ui& ui, View& view, SupportCard card, std::string_view button) {
    if (view.looked_for != card) return;
    view.looked_for = SupportCard::none;
    ui.window.focus(ui.id(button));
}

void open_outside(Ui& ui, View& view, const platform::Path& path) {
    auto* opener = new QProcess;
    const auto ended = [opener, &view, &window = ui.window, name = path.native()](bool opened) {
        opener->deleteLater();
        if (!opened) view.status.set(window, StatusKind::error, filled("Не удалось открыть: {}", name));
    };
    QObject::connect(opener, &QProcess::finished, &ui.window, [ended](int code) { ended(code == 0); });
    QObject::connect(opener, &QProcess::errorOccurred, &ui.window, [ended](QProcess::ProcessError error) {
        if (error == QProcess::FailedToStart) ended(false);
    });
    for (const auto redirect : {&QProcess::setStandardOutputFile, &QProcess::setStandardErrorFile})
        (opener->*redirect)(QProcess::nullDevice(), QIODevice::Truncate);
    opener->start(QStringLiteral("xdg-open"), {to_qt(path.native())});
}

void open_received_files(Ui& ui, View& view, bool linked) {
    auto folder = platform::default_state_dir();
    if (linked) folder /= "incoming";
    std::error_code ignored;
    std::filesystem::create_directories(folder, ignored);
    open_outside(ui, view, folder);
}

bool save_text(const platform::Path& file, std::string_view text) {
    std::error_code error;
    const auto folder = std::filesystem::canonical(file.parent_path(), error);
    return !error && secure_state::write(folder / file.filename(), text);
}

TextFieldResponse secret_field(Ui& ui, std::string& text, TextField field, const Text& show, const Text& hide) {
    bool& shown = ui.keep<bool>(std::string(field.name) + " shown");
    field.limit = 1000;  // 256 are possible: whoever enters more is told so, instead of losing the rest
    field.secret = !shown;
    field.button = shown ? Icon::eye_off : Icon::eye;
    field.button_hint = shown ? hide : show;
    const auto response = text_field(ui, text, field);
    if (response.button_clicked) shown = !shown;
    return response;
}

std::uint32_t latest_rights(const WindowState& state, const View& view) {
    return state.waits_for(view.asked_rights.wish) ? view.asked_rights.rights : state.password_rights;
}

bool leaves_none(std::uint32_t rights) {
    using namespace proto::policy;
    return !(rights & (proto::policy::view | control | files | clipboard));
}

void ask_for_rights(View& view, std::uint32_t rights, ClientCommand command) {
    view.asked_rights.rights = rights;
    view.done.send({.command = std::move(command), .wish = &view.asked_rights.wish});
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
        ui.scroll({.name = "cards", .about = std::to_string(view.ways_to_settings), .shade = palette().window_bg}, [&] {
            ui.gap = 12;
            if (!state.linked && (view.tab == SettingsTab::access || view.tab == SettingsTab::files))
                status_chip(ui, of_service(state.link_text), Tone::warning);
            page.draw(ui, state, view);
            ui.space(14);
        });
    });
}

}  // namespace qz::desktop
