#include "lifecycle/relaunch.h"

#include <thread>

#include "diag/log.h"
#include "diag/tasks.h"
#include "lifecycle/installation_gate.h"
#include "lifecycle/windows.h"
#include "platform/errors.h"
#include "records/install_journal.h"
#include "records/relaunch_plan.h"
#include "records/trusted_files.h"

namespace qz::lifecycle {
namespace {

using records::RelaunchPlan;
using Job = RelaunchPlan::Job;
using Stage = RelaunchPlan::Stage;
using JournalPhase = records::InstallJournal::Phase;

constexpr auto look_again = 500ms;
constexpr auto settling = 100ms;               // a program whose size stays the same for so long is whole
constexpr std::uint64_t retry_after = 5;       // seconds
constexpr std::uint64_t plan_lasts = 30 * 60;  // seconds

// The windows are of this start of the PC, or stay closed: one that seems to be older was planned before the clock was
// set.
bool is_young(const RelaunchPlan& plan, std::uint64_t now) {
    const std::uint64_t age = now - plan.created;
    return age < plan_lasts || age > std::uint64_t(Clock::now().time_since_epoch() / 1s);
}

// How the installation ended; nothing while that is not known.
Result<std::optional<Stage>> outcome(const platform::Path& state_dir, const RelaunchPlan& plan) {
    const auto journal = records::read_install_journal(state_dir);
    if (!journal) return fail(journal.error());
    if (!*journal || (*journal)->nonce != plan.nonce || !(*journal)->is_final()) return std::nullopt;
    switch ((*journal)->phase) {
        case JournalPhase::Committed:
            return Stage::Forward;
        case JournalPhase::RolledBack:
            return Stage::Rollback;
        default:
            return Stage::Cancelled;
    }
}

// 0 when it is missing or may be exchanged at any moment.
std::uint64_t size_of(const platform::Path& program) {
    std::error_code error;
    if (!installation_complete(program.parent_path()) || !is_regular_file(program, error)) return 0;
    const auto size = file_size(program, error);
    return error ? 0 : size;
}

bool is_ready(const platform::Path& program) {
    const auto size = size_of(program);
    if (!size) return false;
    std::this_thread::sleep_for(settling);
    return size_of(program) == size;
}

Job::Phase open_window(const platform::Path& program, const Job& job) {
    constexpr bool comes_back = true;
    const auto opened = launch_window_for(program, owner_of(job.target), comes_back);
    if (opened) {
        diag("окно {} создано после установки", job.target.role);
        return Job::Phase::Spawned;
    }
    diag("окно {} не создано после установки: {}", job.target.role, opened.error().text);
    const bool may_work_later = opened.error().code == platform::no_memory || opened.error().code == platform::in_use;
    return may_work_later && job.tries < records::most_tries ? Job::Phase::Pending : Job::Phase::Stopped;
}

}  // namespace

Result<bool> relaunch_windows(const platform::Path& state_dir) {
    const auto lock = records::lock_relaunch_plan(state_dir);
    if (!lock) return fail(lock.error());
    auto found = records::read_relaunch_plan(state_dir);
    if (!found) return fail(found.error());
    if (!*found || (*found)->stage == Stage::Cancelled) return false;
    auto& plan = **found;
    const std::uint64_t now = unix_seconds();
    const auto save = [&] { return records::write_relaunch_plan(state_dir, plan); };

    if (plan.stage == Stage::Prepared) {
        const auto stage = outcome(state_dir, plan);
        if (!stage) return fail(stage.error());
        if (!*stage) return is_young(plan, now);
        if (auto settled = settle(plan, **stage); !settled) return fail(settled.error());
        if (auto saved = save(); !saved) return fail(saved.error());
        diag(
            "восстановление окон: установщик не достроил marker, очередь завершает служба по журналу (forward={}, "
            "running={})",
            **stage == Stage::Forward, **stage != Stage::Cancelled);
    }

    const auto folder = setup::install_dir();
    bool more = false;
    for (auto& job : plan.jobs) {
        if (job.phase == Job::Phase::Spawned || job.phase == Job::Phase::Stopped) continue;
        // A claimed one may be open: its start was begun, and then something ended us.
        if (job.phase == Job::Phase::Claimed || !is_young(plan, now) || job.tries >= records::most_tries) {
            job.phase = Job::Phase::Stopped;
        } else if (now < job.next || !is_ready(folder / job.target.role)) {
            more = true;
            continue;
        } else {
            const auto held = setup::hold_install_directory(folder);
            if (!held) return fail(held.error());
            ++job.tries;
            job.phase = Job::Phase::Claimed;
            if (auto saved = save(); !saved) return fail(saved.error());
            job.phase = open_window(folder / job.target.role, job);
            if (job.phase == Job::Phase::Pending) job.next = now + retry_after, more = true;
        }
        if (auto saved = save(); !saved) return fail(saved.error());
    }
    return more;
}

void finish_relaunching_windows(const platform::Path& state_dir, const std::stop_token& stop) {
    std::string told;
    const auto end = Clock::now() + std::chrono::seconds(plan_lasts);
    for (; !stop.stop_requested() && records::has_relaunch_plan(state_dir); pause(look_again, stop)) {
        if (Clock::now() >= end) return diag("окно восстановления установки истекло; оставшийся план сохранён");
        if (!installation_complete(setup::install_dir())) continue;
        const auto more = relaunch_windows(state_dir);
        if (more && !*more) return;
        if (!more && more.error().text != told) diag("восстановление окон отложено: {}", more.error().text);
        told = more ? "" : more.error().text;
    }
}

}  // namespace qz::lifecycle
