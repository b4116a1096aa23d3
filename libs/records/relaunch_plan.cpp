#include "records/relaunch_plan.h"

#include <algorithm>

#include "platform/locks.h"
#include "records/json.h"
#include "records/lock_file.h"
#include "records/trusted_files.h"

namespace qz::records {
namespace {

using Job = RelaunchPlan::Job;
using Stage = RelaunchPlan::Stage;

const RecordFile plan_file{"launch-windows.v2.json", "план marker", "v2", 65536, secure_state::Kind::launch_record};
constexpr char lock_name[] = ".qz-launch.lock";
constexpr auto lock_limit = 3s;  // a holder writes the plan, or starts a window

bool is_valid_target(const WindowTarget& target) { return is_valid(target); }

// An update may have renamed the program; its kind and its owner stay.
bool comes_from(const WindowTarget& planned, const std::vector<WindowTarget>& original) {
    return std::ranges::any_of(original, [&](const WindowTarget& before) {
        return before.identity == planned.identity &&
               current_window_program(before.role) == current_window_program(planned.role);
    });
}

}  // namespace

std::vector<Job> jobs_for(const std::vector<WindowTarget>& windows, std::uint64_t created) {
    std::vector<Job> jobs;
    for (const auto& window : windows) jobs.push_back({.target = window, .next = created});
    return jobs;
}

bool is_valid(const RelaunchPlan& plan) {
    if (plan.version != 2 || plan.nonce == ByteArray<16>()) return false;
    if (std::max({plan.jobs.size(), plan.original.size(), plan.planned.size()}) > most_windows) return false;
    if (!std::ranges::all_of(plan.original, is_valid_target) || !std::ranges::all_of(plan.planned, is_valid_target))
        return false;
    if (plan.initial && (plan.initial->role != current_window_program(plan.initial->role) ||
                         std::ranges::find(plan.planned, *plan.initial) == plan.planned.end()))
        return false;
    if (!std::ranges::all_of(plan.planned, [&](const WindowTarget& each) {
            return each == plan.initial || comes_from(each, plan.original);
        }))
        return false;
    const auto& windows = plan.stage == Stage::Rollback ? plan.original : plan.planned;
    return std::ranges::equal(plan.jobs, windows, {}, &Job::target) &&
           std::ranges::all_of(plan.jobs, [](const Job& job) { return job.tries <= most_tries; });
}

Result<> settle(RelaunchPlan& plan, Stage stage) {
    if (plan.stage == stage) return {};
    if (plan.stage != Stage::Prepared) return fail("исход завершённой транзакции менять запрещено");
    if (!std::ranges::all_of(plan.jobs, [](const Job& job) { return job.phase == Job::Phase::Pending && !job.tries; }))
        return fail("Prepared уже содержит попытку запуска");
    if (stage == Stage::Rollback) plan.jobs = jobs_for(plan.original, plan.created);
    plan.stage = stage;
    return {};
}

Result<platform::Handle> lock_relaunch_plan(const platform::Path& state_dir) {
    // Once everybody could create files in this folder. A stranger's would keep us from ever having the lock.
    if (auto ours = setup::read_service_file_or_quarantine(state_dir / lock_name, 65536); !ours)
        return fail(ours.error());
    auto lock = open_lock_file(state_dir / lock_name);
    if (lock)
        if (auto locked = platform::lock_open(lock->get(), lock_limit); !locked) return fail(locked.error());
    return lock;
}

bool has_relaunch_plan(const platform::Path& state_dir) {
    std::error_code ignored;
    return exists(symlink_status(state_dir / plan_file.name, ignored));
}

Result<std::optional<RelaunchPlan>> read_relaunch_plan(const platform::Path& state_dir) {
    auto plan = read_record<RelaunchPlan>(state_dir, plan_file);
    if (plan && *plan && !is_valid(**plan)) return fail("недопустимый план marker");
    return plan;
}

Result<> write_relaunch_plan(const platform::Path& state_dir, const RelaunchPlan& plan) {
    auto json = json::from(plan);
    if (!plan.initial) json.erase("initial");
    return json::write(state_dir, plan_file, json);
}

}  // namespace qz::records
