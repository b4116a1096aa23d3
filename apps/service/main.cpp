// q-service: the service of this PC, its console host, and its helpers in the user's session.
#include <fmt/format.h>
#include <unistd.h>

#include <csignal>

#include "command_line.h"
#include "desk/helper.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "lifecycle/leftovers.h"
#include "lifecycle/removal.h"
#include "lifecycle/service_manager.h"
#include "platform/errors.h"
#include "platform/locks.h"
#include "platform/machine.h"
#include "platform/processes.h"
#include "platform/program_version.h"
#include "service.h"
#include "text/text.h"
#include "transfer/clipboard/helper.h"
#include "transfer/work.h"
#include "video/decoder_process.h"

using namespace qz;
using namespace q_service;

namespace {

// A person at a terminal reads it in its language; windows translate what they get themselves. Whoever started this may
// have stopped reading: that is no failure.
void say(std::string_view text, std::FILE* to = stderr) {
    text::follow_system();
    std::fputs((isatty(fileno(to)) ? text::tr_message(text) : std::string(text)).append("\n").c_str(), to);
}

int refuse(std::string_view text) {
    write_log(text);
    say(text);
    return 1;
}

int run_console() {
    lifecycle::end_leftover_services();
    const auto name = platform::take_name(console_name(platform::default_state_dir()));
    if (!name && name.error().code != platform::already_there) return refuse(name.error().text);
    if (name)
        console();
    else
        say("консольный хост Q-Zandrel уже запущен на этом каталоге состояния");
    return 0;
}

int run_under_manager() {
    lifecycle::end_leftover_services();
    const auto served = platform::run_service(service_main);
    if (served) return 0;
    say(fmt::format("Служба не запущена диспетчером: {}. Для проверки: q-service --console", served.error().text));
    return 1;
}

// A drive that no longer answers may hold a thread for ever.
int end(int code) {
    if (!transfer::own_threads_rest(1s)) std::_Exit(code);
    return code;
}

int run_remove(bool quiet, const std::vector<std::string>& arguments) {
    if (geteuid() != 0 && platform::system_root() == "/") {
        say(fmt::format("Удаление требует прав администратора: sudo {} remove", platform::own_image().native()));
        return 1;
    }
    lifecycle::leave_the_services(arguments);
    // The package that installed us has to go too, or it can't be installed again. It calls us for the removal.
    const auto package = platform::system_root() / "usr/lib/q-zandrel/remove";
    if (std::error_code none; !getenv("DPKG_MAINTSCRIPT_NAME") && exists(package, none))
        return refuse(platform::become(package).text);
    if (const auto removed = lifecycle::remove_product(); !removed) return refuse(removed.error().text);
    if (!quiet) say("Служба Q-Zandrel снята", stdout);
    return 0;
}

}  // namespace

int main(int count, char** words) {
    if (platform::tells_version(count, words)) return 0;
    // Before this process has a thread, or any file but the link to the service.
    if (count == 2 && std::string_view(words[1]) == "--decoder") return picture::decoder_main();
    platform::complete_streams();
    diag_panics();
    std::signal(SIGPIPE, SIG_IGN);
    platform::keep_no_large_memory();  // each check of a password takes 19 MiB
    platform::allow_many_handles();
    const std::vector<std::string> arguments(words + 1, words + count);
    const auto command = choose(arguments);
    switch (command.mode) {
        case Mode::service:
            return end(run_under_manager());
        case Mode::console:
            return end(run_console());
        case Mode::install:
            return refuse(
                "Отдельная команда q-service install отключена: она не обеспечивает проверенную установку и откат "
                "полного комплекта. Используйте актуальный Client или Admin со вложенной службой: "
                "--install-service --quiet. Служба и файлы этой командой не изменены");
        case Mode::remove:
            return run_remove(command.quiet, arguments);
        case Mode::desktop_helper:
            desk::helper_main(command.value);
            return 0;
        case Mode::clipboard_helper:
            clip::helper_main(command.value);
            return 0;
    }
}
