#include "lifecycle/running_programs.h"

#include <fmt/format.h>
#include <unistd.h>

#include "records/trusted_files.h"
#include "records/window_target.h"

namespace qz::lifecycle {
namespace {

constexpr auto window_patience = 6s;
constexpr auto kill_limit = 2s;

}  // namespace

std::vector<RunningProgram> running_programs() {
    const auto folder = setup::install_dir();
    std::vector<RunningProgram> running;
    for (auto& each : platform::processes()) {
        if (each.id == std::uint32_t(getpid())) continue;
        auto process = platform::Process::hold(each.id);
        const auto image = process ? process->image() : std::unexpected(process.error());
        if (image && image->parent_path() == folder && process->sees(folder))
            running.push_back({std::move(*process), each.parent, std::move(each.name)});
    }
    return running;
}

Result<> end_programs(const std::vector<RunningProgram>& programs, Clock::duration patience) {
    for (const auto& each : programs) (void)each.process.ask_to_end();
    const auto deadline = Clock::now() + patience;
    for (const auto& [process, parent, name] : programs) {
        if (process.wait(std::max(deadline - Clock::now(), Clock::duration::zero()))) continue;
        (void)process.kill();
        if (!process.wait(kill_limit))
            return fail(fmt::format("установленная программа {} не завершилась (pid {})", name, process.id()));
    }
    return {};
}

Result<> close_installed_windows() {
    auto windows = running_programs();
    std::erase_if(windows, [](const auto& each) { return records::current_window_program(each.name).empty(); });
    return end_programs(windows, window_patience);
}

}  // namespace qz::lifecycle
