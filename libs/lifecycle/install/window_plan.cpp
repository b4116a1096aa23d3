#include "lifecycle/install/window_plan.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "base/product.h"
#include "base/text.h"
#include "diag/log.h"
#include "lifecycle/running_programs.h"
#include "platform/window_identity.h"
#include "records/state_files.h"
#include "records/trusted_files.h"

namespace qz::install {
namespace {

using records::RelaunchPlan;
using records::WindowTarget;
using Stage = RelaunchPlan::Stage;

void add(std::vector<WindowTarget>& windows, const WindowTarget& window) {
    if (std::ranges::find(windows, window) == windows.end()) windows.push_back(window);
}

std::vector<WindowTarget> open_windows() {
    std::vector<WindowTarget> windows;
    for (const auto& program : lifecycle::running_programs()) {
        const auto name = records::current_window_program(program.name);
        if (name.empty()) continue;
        const auto user = program.process.user();
        const auto who = user ? platform::window_identity(*user) : fail(user.error());
        if (who)
            add(windows, records::window_target(name, *who));
        else
            diag("окно {} будет закрыто без перезапуска: происхождение входа не подтверждено: {}", name,
                 who.error().text);
    }
    return windows;
}

// Programs of earlier versions left their windows' names in a file that they would act on once more.
Result<> empty_old_marker(const platform::Path& state_dir) {
    const auto file = state_dir / "launch-windows.once";
    const auto content = setup::read_service_file_or_quarantine(file, 65536);
    if (!content) return fail(content.error());
    if (!*content || (*content)->empty()) return {};
    std::size_t count = 0;
    for (auto rest = as_text(**content); !rest.empty(); ++count)
        if (auto name = next_line(rest); records::current_window_program(name.substr(0, name.find(".exe"))).empty())
            return fail("неизвестный legacy marker; остановка запрещена");
    return count <= 4 ? secure_state::write(file, "") : fail("неизвестный legacy marker; остановка запрещена");
}

}  // namespace

Result<RelaunchPlan> plan_windows(const platform::Path& state_dir, const ByteArray<16>& transaction,
                                  const std::optional<WindowTarget>& initiator) {
    RelaunchPlan plan{.nonce = transaction, .created = std::uint64_t(unix_seconds()), .original = open_windows()};
    // Damaged or foreign, it opens no window.
    if (const auto unfinished = records::read_relaunch_plan(state_dir);
        unfinished && *unfinished && (*unfinished)->stage == Stage::Prepared)
        for (const auto& window : (*unfinished)->original) add(plan.original, window);
    plan.planned = plan.original;
    for (auto& window : plan.planned) window.role = records::current_window_program(window.role);
    if (initiator) {
        plan.initial = initiator;
        add(plan.planned, *initiator);
    }
    if (plan.planned.size() > records::most_windows) return fail("слишком много окон для безопасного восстановления");
    plan.jobs = records::jobs_for(plan.planned, plan.created);
    if (!records::is_valid(plan)) return fail("неверное происхождение initial окна");
    diag("план восстановления окон: {} заданий (снимок {}, инициатор {})", plan.jobs.size(), plan.original.size(),
         initiator.has_value());
    return plan;
}

Result<> write_window_plan(const platform::Path& state_dir, const RelaunchPlan& plan) {
    const auto lock = records::lock_relaunch_plan(state_dir);
    if (!lock) return fail(lock.error());
    if (auto emptied = empty_old_marker(state_dir); !emptied) return emptied;
    return records::write_relaunch_plan(state_dir, plan);
}

Result<> settle_window_plan(const platform::Path& state_dir, const ByteArray<16>& transaction, Stage stage) {
    const auto lock = records::lock_relaunch_plan(state_dir);
    if (!lock) return fail(lock.error());
    auto plan = records::read_relaunch_plan(state_dir);
    if (!plan) return fail(plan.error());
    if (!*plan) return fail("план установки утрачен до Running");
    if ((*plan)->nonce != transaction) return fail("поколение установки изменилось");
    if (auto settled = records::settle(**plan, stage); !settled) return settled;
    return records::write_relaunch_plan(state_dir, **plan);
}

}  // namespace qz::install
