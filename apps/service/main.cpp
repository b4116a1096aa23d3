// q-service: the service of this PC, its console host, and its helpers in the user's session.
#include <fmt/format.h>

#include <csignal>

#include "command_line.h"
#include "desk/helper.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "platform/locks.h"
#include "remove.h"
#include "service.h"
#include "transfer/clipboard/helper.h"

using namespace qz;
using namespace q_service;

namespace {

int refuse(std::string_view text) {
    write_log(text);
    fmt::print(stderr, "{}\n", text);
    return 1;
}

int run_console() {
    const auto name = platform::take_name(console_name(platform::default_state_dir()));
    if (!name) {
        fmt::print(stderr, "консольный хост Q-Zandrel уже запущен на этом каталоге состояния\n");
        return 0;
    }
    console();
    return 0;
}

int run_under_manager() {
    const auto served = platform::run_service(service_main);
    if (served) return 0;
    fmt::print(stderr, "Служба не запущена диспетчером: {}. Для проверки: q-service --console\n", served.error().text);
    return 1;
}

int run_remove(bool quiet) {
    if (const auto removed = remove_product(); !removed) return refuse(removed.error().text);
    if (!quiet) fmt::print("Служба Q-Zandrel снята\n");
    return 0;
}

}  // namespace

int main(int count, char** words) {
    diag_panics();
    std::signal(SIGPIPE, SIG_IGN);  // whoever started this may stop reading
    const auto command = choose(std::vector<std::string>(words + 1, words + count));
    switch (command.mode) {
        case Mode::service:
            return run_under_manager();
        case Mode::console:
            return run_console();
        case Mode::install:
            return refuse(
                "Отдельная команда q-service install отключена: она не обеспечивает проверенную установку и откат "
                "полного комплекта. Используйте актуальный Client или Admin со вложенной службой: "
                "--install-service --quiet. Служба и файлы этой командой не изменены");
        case Mode::remove:
            return run_remove(command.quiet);
        case Mode::desktop_helper:
            desk::helper_main(command.value);
            return 0;
        case Mode::clipboard_helper:
            clip::helper_main(command.value);
            return 0;
    }
}
