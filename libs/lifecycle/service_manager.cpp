#include "lifecycle/service_manager.h"

#include <fmt/ranges.h>
#include <unistd.h>

#include "base/product.h"
#include "lifecycle/running_programs.h"
#include "lifecycle/system_files.h"

namespace qz::lifecycle {
namespace {

constexpr auto systemctl_limit = 60s;  // longer than the unit may take to stop
constexpr auto stop_limit = 45s;       // for the manager to stop its services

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

Result<> end_service_manager() {
    const auto unit = place_of(SystemFile::unit);
    if (has_systemd() && exists(unit))
        if (auto stopped = systemctl({"disable", "--now", manager_unit}); !stopped) return stopped;
    if (auto removed = remove_system_file(SystemFile::unit); !removed) return removed;
    if (has_systemd())
        if (auto forgotten = systemctl({"daemon-reload"}); !forgotten) return forgotten;

    auto managers = running_programs();
    std::erase_if(managers, [](const auto& each) { return each.name != product::service_manager.name(); });
    return end_programs(managers, stop_limit);
}

}  // namespace qz::lifecycle
