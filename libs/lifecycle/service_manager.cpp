#include "lifecycle/service_manager.h"

#include <fmt/ranges.h>
#include <unistd.h>

#include <algorithm>

#include "base/product.h"
#include "diag/log.h"
#include "lifecycle/install/recovery.h"
#include "lifecycle/running_programs.h"
#include "lifecycle/system_files.h"
#include "records/trusted_files.h"

namespace qz::lifecycle {
namespace {

constexpr auto systemctl_limit = 60s;  // longer than the unit may take to stop
constexpr auto stop_limit = 45s;       // for the manager to stop its services

// A manager that crashes again and again can't take itself back. The client can: it has just installed all this.
std::string trial_of(const platform::Path& manager) {
    return fmt::format(
        R"(ExecStopPost=-/bin/sh -c '[ $SERVICE_RESULT = success ] || [ $$(systemctl show --value -p NRestarts {0}) = 0 ] || \
    exec systemd-run --quiet --collect --no-block "{1}" --install-service {2}'
)",
        manager_unit, (manager.parent_path() / product::client.name()).native(), install::take_back_option);
}

std::string unit(const platform::Path& manager, bool on_trial) {
    return fmt::format(R"([Unit]
Description=Q-Zandrel services
After=network.target
StartLimitIntervalSec=0

[Service]
Type=notify
ExecStart={}
{}# The manager stops its services in order; what they left running goes too.
KillMode=mixed
TimeoutStopSec=45
# It is up within moments, or hangs.
TimeoutStartSec=20
TimeoutStartFailureMode=kill
Restart=always
RestartSec=2
# A greedy command in a remote terminal must not end everybody's session.
OOMPolicy=continue
# No hardening here: remote terminals would inherit it.

[Install]
WantedBy=multi-user.target
)",
                       manager.native(), on_trial ? trial_of(manager) : "");
}

std::vector<RunningProgram> running_managers() {
    auto managers = running_programs();
    std::erase_if(managers, [](const auto& each) { return each.name != product::service_manager.name(); });
    return managers;
}

}  // namespace

bool has_systemd() {
    return geteuid() == 0 && platform::system_root() == "/" && std::filesystem::exists("/run/systemd/system");
}

Result<> systemctl(std::vector<std::string> arguments) {
    auto command = platform::start(
        {.program = "/usr/bin/systemctl", .arguments = arguments, .environment = platform::own_environment()});
    if (!command) return fail(command.error());
    if (command->wait(systemctl_limit) && command->exit_code() == 0) return {};
    return fail(fmt::format("systemctl {}: код {}", fmt::join(arguments, " "), command->exit_code().value_or(-1)));
}

bool pc_goes_off() {
    if (!has_systemd()) return false;
    auto question = platform::start({.program = "/bin/sh",
                                     .arguments = {"-c", "[ $(systemctl is-system-running) = stopping ]"},
                                     .environment = platform::own_environment()});
    return question && question->wait(systemctl_limit) && question->exit_code() == 0;
}

void leave_the_services(std::vector<std::string> arguments) {
    constexpr std::string_view mark = "QZ_OWN_UNIT=1";
    auto environment = platform::own_environment();
    if (!has_systemd() || std::ranges::count(environment, mark)) return;
    std::vector<std::string> command{"--quiet", "--collect", "--wait", "--pipe", fmt::format("--setenv={}", mark)};
    for (const auto& entry : environment)
        if (entry.starts_with("QZ_") || entry.starts_with("DPKG_") || entry.starts_with("LANG"))
            command.push_back("--setenv=" + entry);
    command.insert(command.end(), {"--", platform::own_image()});
    std::ranges::move(arguments, std::back_inserter(command));
    diag("{}", platform::become("/usr/bin/systemd-run", command).text);
}

Result<> run_service_manager(bool on_trial) {
    const auto program = setup::install_dir() / product::service_manager.name();
    const auto managers = running_managers();
    const bool is_current = std::ranges::any_of(managers, [&](const auto& each) { return each.process.runs(program); });
    if (has_systemd()) {
        if (auto written = write_system_file(SystemFile::unit, unit(program, on_trial)); !written) return written;
        if (auto known = systemctl({"daemon-reload"}); !known) return known;
        if (auto enabled = systemctl({"enable", "--quiet", manager_unit}); !enabled) return enabled;
        // systemd leaves that in memory, and a power failure would cost the PC its service.
        if (const auto written = platform::open_plain_file(place_of(SystemFile::unit)))
            (void)platform::flush_all(*written);
        return systemctl({is_current ? "start" : "restart", manager_unit});
    }
    if (is_current) return {};
    if (auto ended = end_programs(managers, stop_limit); !ended) return ended;
    diag("systemd не найден: после перезапуска компьютера служба сама не запустится");
    const auto started = platform::start(
        {.program = program, .environment = platform::own_environment({"QZ_SERVICE_CONTROL", "QZ_SESSION"})});
    return started ? Result<>() : fail(started.error());
}

Result<> end_service_manager() {
    const auto unit = place_of(SystemFile::unit);
    if (has_systemd() && exists(unit))
        if (auto stopped = systemctl({"disable", "--now", manager_unit}); !stopped) return stopped;
    if (auto removed = remove_system_file(SystemFile::unit); !removed) return removed;
    if (has_systemd())
        if (auto forgotten = systemctl({"daemon-reload"}); !forgotten) return forgotten;

    return end_programs(running_managers(), stop_limit);
}

}  // namespace qz::lifecycle
