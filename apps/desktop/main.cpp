// q-zandrel-client: the window of the person at this PC. It also installs the service that it carries, and takes and
// gives the settings without a window.
#include <fmt/format.h>

#include <stdlib.h>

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

using namespace qz;
using namespace qz::desktop;

namespace {

int refuse(int code, std::string_view text) {
    std::fputs(fmt::format("Q-Zandrel Client: {}\n", text).c_str(), stderr);
    return code;
}

int run_window(const Start& start, int count, char** words) {
    if (start.hidden && autorun_refused()) return 0;
    if (!is_first_start()) {
        if (!start.hidden) show_first_window();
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
    ui::Application app(count, words);
    ClientWindow window;
    const auto in_window = [&](void (ClientWindow::*action)()) {
        return [&window, &app, action] { QMetaObject::invokeMethod(&app, [&window, action] { (window.*action)(); }); };
    };
    const OutsideCalls calls(in_window(&ClientWindow::show), in_window(&ClientWindow::quit));
    if (!start.hidden) window.show();
    return ui::Application::exec();
}

// The service is installed now, and the program that the person has downloaded may be deleted.
int run_installed() {
    const auto failure = platform::become(setup::install_dir() / product::client.name());
    diag("установленное окно не открыто: {}", failure.text);
    return 1;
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
            return install::run_installer({words + 1, words + count}, carried());
        case Start::As::import_settings:
            return import_settings(start->settings);
        case Start::As::export_settings:
            return export_settings(start->settings);
        case Start::As::window:
            const int code = run_window(*start, count, words);
            return code == gives_way ? run_installed() : code;
    }
}
