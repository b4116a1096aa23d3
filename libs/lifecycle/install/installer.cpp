#include "lifecycle/install/installer.h"

#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <trust/built_in.h>
#include <algorithm>
#include <csignal>
#include <cstdio>

#include "diag/log.h"
#include "lifecycle/install/installation.h"
#include "lifecycle/install/programs.h"
#include "lifecycle/install/recovery.h"
#include "lifecycle/install_report.h"
#include "lifecycle/install_seal.h"
#include "lifecycle/service_manager.h"
#include "platform/errors.h"

namespace qz::install {
namespace {

constexpr std::string_view target_option = "--initial-target=", window_option = "--initial-relaunch";

bool is_server(std::string_view argument) { return argument == "--server" || argument.starts_with("--server="); }

// Another key or server than this build's would leave the PC out of reach.
Result<> check_carried(const Carried& carried) {
    if (std::ranges::search(carried.programs.back().content, trust::relay_certificate).empty())
        return fail(
            "вложенный образ службы собран без корня доверия реле (QZ_TRUST_DIR); такая служба не запустится — "
            "установка "
            "отклонена");
    for (const auto& [name, content] : carried.programs)
        if (!is_released(content))
            return fail(
                fmt::format("{}: вложенный образ не подписан ключом выпуска или повреждён; установка отклонена "
                            "до изменений в системе",
                            name));
    return {};
}

Result<std::optional<InitialWindow>> initial_window(Loop& loop, const std::vector<std::string>& arguments) {
    std::optional<std::string_view> ticket;
    for (const std::string_view argument : arguments) {
        if (!argument.starts_with(window_option)) continue;
        const auto rest = argument.substr(window_option.size());
        if (!rest.empty() && !rest.starts_with('=')) continue;
        if (ticket || std::ranges::count(arguments, "--quiet"))
            return fail("initial relaunch несовместим с quiet/update или повторным аргументом");
        if (rest.empty()) return fail("нет адреса initial relaunch");
        ticket = rest.substr(1);
    }
    if (!ticket) return std::nullopt;
    auto window = find_initial_window(loop, *ticket);
    return window ? Result<std::optional<InitialWindow>>(std::move(*window)) : fail(window.error());
}

Result<std::optional<records::WindowTarget>> initiator(const std::vector<std::string>& arguments) {
    const auto is_target = [](const std::string& argument) { return argument.starts_with(target_option); };
    const auto last = std::find_if(arguments.rbegin(), arguments.rend(), is_target);
    if (last == arguments.rend()) return std::nullopt;
    auto window = records::decode_window_target(std::string_view(*last).substr(target_option.size()));
    if (!window) return fail("окно-инициатор без проверенного происхождения v2");
    return window;
}

Result<> install_service(const std::vector<std::string>& arguments, const Carried& carried) {
    if (geteuid() != 0) return fail("установка требует запуск от имени администратора; состояние не изменено");
    if (auto sound = check_carried(carried); !sound) return sound;
    // The installed service knows of no folder but the usual one.
    if (lifecycle::has_systemd()) unsetenv("QZ_CLIENT_DIR");
    Loop loop;
    auto window = initial_window(loop, arguments);
    if (!window) return fail(window.error());
    auto target = initiator(arguments);
    if (!target) return fail(target.error());
    return install(*services_of_this_pc(), {.carried = carried,
                                            .window = std::move(*window),
                                            .initiator = std::move(*target),
                                            .may_replace_trust = std::ranges::count(arguments, "--rotate-trust") > 0});
}

}  // namespace

int run_installer(const std::vector<std::string>& arguments, const Carried& carried,
                  std::string (*translate)(std::string_view)) {
    const auto say = [&](std::string_view text) {
        write_log(text);
        std::fputs(fmt::format("{}\n", translate(text)).c_str(), stderr);
    };
    if (std::ranges::any_of(arguments, is_server)) {
        say("адрес сервера задан в этой сборке, --server больше не принимается");
        return 2;
    }
    if (geteuid() == 0) log_as("q-service-setup");  // beside the service's, however this program is called
    umask(022);                                     // people's programs look into the folders that we make
    // Closing the terminal, or the PC itself, must not leave it without a service: what has begun comes to its end.
    for (const int signal : {SIGHUP, SIGINT, SIGTERM}) std::signal(signal, SIG_IGN);
    if (std::ranges::count(arguments, watch_option)) {
        std::signal(SIGTERM, SIG_DFL);  // the next installer needs no help
        watch_installation();
        return 0;
    }
    if (std::ranges::count(arguments, take_back_option)) {
        const auto back = take_back_release();
        if (!back) say(back.error().text);
        return back ? 0 : 1;
    }
    const auto installed = install_service(arguments, carried);
    if (installed) {
        if (isatty(STDOUT_FILENO))
            std::puts(translate("Служба Q-Zandrel установлена. Её окно — в меню программ: Q-Zandrel Client").c_str());
        return 0;
    }
    say(installed.error().text);
    lifecycle::report_install_failure(arguments, installed.error().text);
    const int code = installed.error().code;
    return code == lifecycle::service_is_busy || code == platform::in_use ? exit_busy : 1;
}

}  // namespace qz::install
