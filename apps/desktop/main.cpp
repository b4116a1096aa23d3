// q-zandrel-client: the window of the person at this PC. It also installs the service that it carries, and takes and
// gives the settings without a window.
#include <fmt/format.h>

#include <stdlib.h>
#include <QScreen>
#include <QTimer>

#include <algorithm>
#include <csignal>
#include <cstdio>

#include "base/product.h"
#include "desktop/carried.h"
#include "desktop/link/settings_transfer.h"
#include "desktop/profile/autorun.h"
#include "desktop/shell/client_window.h"
#include "desktop/shell/command_line.h"
#include "desktop/shell/one_window.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "display/display.h"
#include "lifecycle/install/installer.h"
#include "platform/processes.h"
#include "platform/program_version.h"
#include "platform/session_bus.h"
#include "records/trusted_files.h"
#include "text/text.h"
#include "ui/application.h"
#include "ui/kit.h"

using namespace qz;
using namespace qz::desktop;

namespace {

int refuse(int code, std::string_view text) {
    std::fputs(fmt::format("Q-Zandrel Client: {}\n", text).c_str(), stderr);
    return code;
}

// Qt asks the session bus while a window opens, and waits for ever when that goes just then, as somebody signs out. A
// PC may just be slow: it has twice the time with each try, which the next one reads from its arguments.
std::jthread begin_anew_unless_opened(std::vector<std::string> words) {
    return start_thread("открытие окна", [words = std::move(words)](const std::stop_token& opened) mutable {
        constexpr auto again = "--again";
        const auto patience = 30s * (1 << std::min<std::ptrdiff_t>(std::ranges::count(words, again), 10));
        pause(patience, opened);
        if (opened.stop_requested()) return;
        diag("Окно не открылось за {} с, начинаем заново", patience / 1s);
        words.emplace_back(again);
        (void)platform::become(platform::own_image(), words);
    });
}

int run_window(const Start& start, int count, char** words) {
    if (start.hidden && autorun_refused()) return 0;
    const bool comes_back = platform::variable("QZ_COMES_BACK").has_value();
    if (!is_first_start()) {
        if (!start.hidden && !comes_back) show_first_window();
        return 0;
    }
    renew_autorun();
    if (platform::monitors().empty()) {
        diag("Окно не открыто: нет экрана");
        return refuse(0, text::tr("Здесь нет экрана, поэтому окно не открыто"));
    }

    // Without the bus there are no notifications and no tray icon, but the person sees the window.
    if (!start.hidden && !platform::session_bus_answers(3s)) {
        diag("Шина сообщений рабочего стола не отвечает");
        setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
    }
    auto opening = begin_anew_unless_opened({words + 1, words + count});
    ui::Application app(count, words);
    ClientWindow window;
    const auto in_window = [&](void (ClientWindow::*action)()) {
        return [&window, &app, action] { QMetaObject::invokeMethod(&app, [&window, action] { (window.*action)(); }); };
    };
    const OutsideCalls calls(in_window(&ClientWindow::show), in_window(&ClientWindow::quit));
    if (comes_back)
        window.come_back();
    else if (!start.hidden)
        window.show();
    QTimer::singleShot(2s, &app, [&opening] { opening.request_stop(); });  // screen readers are told in the loop
    return ui::Application::exec();
}

// The service is installed now, and the program that the person has downloaded may be deleted.
int run_installed() {
    const auto failure = platform::become(setup::install_dir() / product::client.name());
    diag("установленное окно не открыто: {}", failure.text);
    return 1;
}

// The menu has started the removal. Its own windows may be closed by then, and they know nothing of it.
int show_failed_removal(std::string_view reason, int count, char** words) {
    using namespace ui;
    Application app(count, words);
    Window window({438, 230}, 1);
    window.setWindowTitle(QStringLiteral("Q-Zandrel"));
    window.draw = [&](Ui& ui) {
        ui.frame({.fill = palette().window_bg,
                  .border = palette().text_muted,
                  .radius = 0,
                  .margin = {20, 20, 20, 20},
                  .height = ui.height()},
                 [&] {
                     heading(ui, Icon::info, "Q-Zandrel не удалён");
                     ui.scroll({.name = "reason", .height = 120, .shrinks = true, .shade = palette().window_bg},
                               [&] { selectable(ui, of_service(reason), {.font = {13}}); });
                     label(ui, "Устраните причину и удалите программу ещё раз: то, что осталось, работает.");
                     ui.space(8);
                     if (button(ui, {.text = "Закрыть", .name = "close"})) QApplication::exit();
                 });
    };
    window.move(QApplication::primaryScreen()->availableGeometry().center() - window.rect().center());
    window.show();
    window.activateWindow();
    return Application::exec();
}

}  // namespace

int main(int count, char** words) {
    if (platform::tells_version(count, words)) return 0;
    platform::complete_streams();
    diag_panics();
    std::signal(SIGPIPE, SIG_IGN);
    const auto start = read_command_line(std::vector<std::string>(words + 1, words + count));
    if (!start) return refuse(2, start.error().text);
    switch (start->as) {
        case Start::As::installer:
            text::follow_system();  // whoever installs a package has chosen nothing else yet
            return install::run_installer({words + 1, words + count}, carried(), text::tr_message);
        case Start::As::import_settings:
            return import_settings(start->settings);
        case Start::As::export_settings:
            return export_settings(start->settings);
        case Start::As::failed_removal:
            return show_failed_removal(start->failure, count, words);
        case Start::As::window:
            const int code = run_window(*start, count, words);
            return code == gives_way ? run_installed() : code;
    }
}
