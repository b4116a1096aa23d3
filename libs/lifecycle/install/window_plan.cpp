#include "lifecycle/install/window_plan.h"

#include <algorithm>

#include "base/text.h"
#include "diag/log.h"
#include "lifecycle/running_programs.h"
#include "platform/logons.h"
#include "platform/window_identity.h"
#include "records/state_files.h"
#include "records/trusted_files.h"

namespace qz::install {
namespace {

using records::RelaunchPlan;
using records::WindowTarget;
using Stage = RelaunchPlan::Stage;

constexpr auto old_marker = "launch-windows.once";
constexpr std::size_t most_old_windows = 4;

void add(std::vector<WindowTarget>& windows, const WindowTarget& window) {
    if (std::ranges::find(windows, window) == windows.end()) windows.push_back(window);
}

// Under the names that their programs have now: the older ones stay when the installation is undone.
std::vector<WindowTarget> open_windows() {
    std::vector<WindowTarget> windows;
    for (const auto& [process, parent, name] : lifecycle::running_programs()) {
        if (records::current_window_program(name).empty()) continue;
        const auto user = process.user();
        const auto who = user ? identity_of(*user) : fail(user.error());
        if (who)
            add(windows, records::window_target(name, *who));
        else
            diag("окно {} будет закрыто без перезапуска: происхождение входа не подтверждено: {}", name,
                 who.error().text);
    }
    return windows;
}

// Programs of earlier versions left their windows' names in a file that they would act on once more. Whether it has
// any.
Result<bool> has_old_marker(const platform::Path& state_dir) {
    const auto content = setup::read_service_file_or_quarantine(state_dir / old_marker, 65536);
    if (!content) return fail(content.error());
    if (!*content || (*content)->empty()) return false;
    std::size_t count = 0;
    for (auto rest = as_text(**content); !rest.empty(); ++count) {
        auto name = next_line(rest);
        if (name.ends_with(".exe")) name.remove_suffix(4);
        if (count == most_old_windows || records::current_window_program(name).empty())
            return fail("неизвестный legacy marker; остановка запрещена");
    }
    return true;
}

}  // namespace

Result<platform::WindowIdentity> identity_of(std::uint32_t user) {
    auto logons = platform::read_logons().value_or(std::vector<platform::Session>());
    std::erase_if(logons, [&](const auto& each) { return each.user != user; });
    if (logons.empty()) return platform::window_identity(user);
    const auto at_screen = std::ranges::find_if(logons, &platform::Session::console);
    return platform::window_identity(at_screen == logons.end() ? logons.front() : *at_screen);
}

Result<RelaunchPlan> plan_windows(const platform::Path& state_dir, const ByteArray<16>& transaction,
                                  const std::optional<WindowTarget>& initiator) {
    if (const auto known = has_old_marker(state_dir); !known) return fail(known.error());
    RelaunchPlan plan{.nonce = transaction, .created = std::uint64_t(unix_seconds()), .original = open_windows()};
    // Damaged or foreign, it opens no window.
    if (const auto unfinished = records::read_relaunch_plan(state_dir);
        unfinished && *unfinished && (*unfinished)->stage == Stage::Prepared)
        for (const auto& window : (*unfinished)->original) add(plan.original, window);
    if (plan.original.size() > records::most_windows) return fail("слишком много окон для безопасного восстановления");
    for (auto window : plan.original) {
        window.role = records::current_window_program(window.role);
        add(plan.planned, window);
    }
    if (initiator) {
        plan.initial = initiator;
        add(plan.planned, *initiator);
        if (plan.planned.size() > records::most_windows) return fail("initial окно превышает лимит плана");
    }
    plan.jobs = records::jobs_for(plan.planned, plan.created);
    if (!records::is_valid(plan)) return fail("неверное происхождение initial окна");
    diag("план восстановления окон: {} заданий (снимок {}, инициатор {})", plan.jobs.size(), plan.original.size(),
         initiator.has_value());
    return plan;
}

Result<> write_window_plan(const platform::Path& state_dir, const RelaunchPlan& plan) {
    const auto lock = records::lock_relaunch_plan(state_dir);
    if (!lock) return fail(lock.error());
    const auto is_marked = has_old_marker(state_dir);
    if (!is_marked) return fail(is_marked.error());
    if (*is_marked)
        if (auto emptied = secure_state::write(state_dir / old_marker, ""); !emptied)
            return fail("нейтрализация legacy marker: " + emptied.error().text);
    return records::write_relaunch_plan(state_dir, plan);
}

bool knows_people(const RelaunchPlan& plan) {
    return std::ranges::all_of(plan.planned, [](const WindowTarget& window) {
        const auto session = platform::find_session(window.identity.session);
        return session && platform::window_identity(*session) == records::owner_of(window);
    });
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
