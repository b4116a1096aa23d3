/*
 * Finds the service that is registered already, refuses states that can't be told apart, and stops
 * it without cutting off a session. check_free and find_old_service both build on registrations,
 * which puts the one that stays in front. What find_old_service returns, with its process held, is
 * the reference for stop_old_service, which refuses to go on if the process or the configuration
 * has changed since. kill_service and end_helpers also serve the undoing of a new service.
 */
#include "lifecycle/install/old_service.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "base/product.h"
#include "diag/log.h"
#include "lifecycle/registration.h"
#include "platform/errors.h"
#include "records/fault.h"
#include "records/trusted_files.h"

namespace qz::install {
namespace {

using setup::fault;

constexpr auto absence_limit = 60s;              // for a registration to go
constexpr auto order_limit = 30s;                // for a service without a barrier to take the order to stop
constexpr Clock::duration silence_limit = 5min;  // for its manager to find out that a service hangs
constexpr auto exit_limit = 45s;                 // for the process to end then
constexpr auto helpers_limit = 2s;               // for what it had started
constexpr auto kill_limit = 5s;

// All of ours, today's name first. One that waits for its removal is waited for.
Result<std::vector<OldService>> registrations(Services& pc) {
    std::vector<OldService> found;
    for (const auto name : product::service_names) {
        Result<platform::ServiceConfig> config;
        const auto is_settled = poll_until(pc, absence_limit, [&] {
            config = pc.config(name);
            // What a manager that crashed has left of one.
            if (!config && config.error().code == platform::service_doomed) (void)pc.remove(name);
            // Any other error settles the wait too and is sorted out below. Just a registration
            // marked for deletion is worth waiting for.
            return config || config.error().code != platform::service_doomed;
        });
        if (!*is_settled) return fail(fmt::format("регистрация {} помечена на удаление; миграция запрещена", name));
        // A missing name is the normal case and is skipped. This must come before the next check,
        // which treats the remaining errors as failures.
        if (!config && config.error().code == platform::service_missing) continue;
        if (!config) return fail(fmt::format("регистрация {} не проверена: {}", name, config.error().text));
        const auto status = pc.status(name);
        if (!status) return fail(fmt::format("статус регистрации {} не проверен: {}", name, status.error().text));
        if (const auto ours = lifecycle::classify_registration(*config, setup::install_dir()); !ours)
            return fail(fmt::format("регистрация {}: {}", name, ours.error().text));
        // A service has to be plainly running or plainly stopped. One that is starting or stopping
        // is refused, as its process could change while the installation works.
        const bool runs = status->state == platform::service_running && status->process;
        if (!runs && !lifecycle::is_stopped(*status))
            return fail(fmt::format("регистрация {} в переходном состоянии SCM; миграция запрещена", name));
        found.push_back({std::string(name), std::move(*config), status->process});
    }
    // With A stopped and B running the result is B, A. If none runs, the order of
    // product::service_names stands, and the first one registered stays.
    const auto runs = [](const OldService& each) { return each.process != 0; };
    if (std::ranges::count_if(found, runs) > 1) return fail("две регистрации Running одновременно; миграция запрещена");
    // The one that stays comes first.
    if (const auto running = std::ranges::find_if(found, runs); running != found.end())
        std::swap(found.front(), *running);
    return found;
}

// Time has passed since registrations looked, so the state is read again: one that was started
// meanwhile must not lose its registration. If the state can't be read, the removal itself
// decides.
Result<> remove_surplus(Services& pc, const std::string& name, const std::string& kept) {
    if (const auto status = pc.status(name); status && !lifecycle::is_stopped(*status))
        return fault("SweepDrift",
                     {fmt::format("регистрация {} изменила состояние до снятия; миграция запрещена", name)});
    if (const auto removed = pc.remove(name); !removed && !lifecycle::is_gone(removed.error()))
        return fault("DeleteService", removed.error());
    diag("миграция: прежняя регистрация службы {} снята, остаётся {}", name, kept);
    return {};
}

// The code goes with the text so that a caller can tell this refusal from other failures.
std::unexpected<Error> busy() {
    return fail("служба занята активным сеансом — завершите сеансы и повторите", lifecycle::service_is_busy);
}

Result<> order_stop(Services& pc, const OldService& old) {
    Result<> ordered;
    const auto taken = poll_until(pc, order_limit, [&]() -> Result<bool> {
        ordered = pc.stop(old.name);
        // One that isn't running or whose process has ended needs no order any more, so both count
        // as taken.
        if (ordered || ordered.error().code == platform::service_not_running || pc.has_ended(old.process)) return true;
        // A service that doesn't respond yet is asked again until order_limit. Other errors end
        // the wait at once.
        if (ordered.error().code == platform::service_silent) return false;
        return fault("ControlStop", ordered.error());
    });
    if (!taken) return fail(taken.error());
    return *taken ? Result<>() : fault("ControlStop", ordered.error());
}

}  // namespace

Result<> check_free(Services& pc) {
    const auto found = registrations(pc);
    if (!found) return fail(found.error());
    const auto process = found->empty() ? 0 : found->front().process;
    // A process that can't be held isn't reported as busy here. find_old_service fails on it
    // later.
    return process && pc.hold(process) && pc.is_busy(process) ? busy() : Result<>();
}

Result<std::optional<OldService>> find_old_service(Services& pc, bool was_interrupted) {
    auto found = registrations(pc);
    if (!found) return fail(found.error());
    if (found->empty()) return std::nullopt;
    auto& old = found->front();
    // The front one is skipped, as it is the one that stays. The rest are stopped, since
    // registrations fails when two of them run.
    for (const auto& surplus : *found | std::views::drop(1))
        if (auto removed = remove_surplus(pc, surplus.name, old.name); !removed) return fail(removed.error());
    if (old.process)
        if (auto held = pc.hold(old.process); !held) return fault("AcquireImage", held.error());
    // After an interrupted installation a stopped service may have been running before, so it
    // counts as wanted too.
    old.is_wanted = old.process || was_interrupted;
    return std::move(old);
}

// The state must be the one that find_old_service saw. A service that was stopped then passes
// these checks and needs nothing more.
Result<> stop_old_service(Services& pc, const OldService& old) {
    const auto status = pc.status(old.name);
    if (!status) return fault("QueryStatus", status.error());
    if (status->process != old.process) return fault("PreStop", {"поколение изменилось"});
    if (const auto config = pc.config(old.name); !config || *config != old.config)
        return fault("ConfigDrift", {"исходная config изменилась"});
    if (!old.process) return {};
    // Listed while the service still runs, for end_helpers after its end.
    const auto helpers = pc.helpers_of(old.process);
    const auto answer = pc.ask_for_room(old.process);
    if (!answer && answer.error().code == lifecycle::service_is_busy) {
        diag("{}", answer.error().text);
        return busy();
    }
    // Whether it hangs only its manager knows, who ends it then.
    const auto has_ended = [&] { return pc.has_ended(old.process); };
    // This matters when the question failed for another reason than a session. If the service
    // takes questions through its manager, it gets up to 5 min to be ended as hanging, otherwise
    // no time at all. If it has ended by then, the code goes on as after a normal stop.
    const auto patience = status->controls & platform::answers_questions ? silence_limit : Clock::duration();
    if (!answer && !*poll_until(pc, patience, has_ended)) return fail(answer.error());
    // Without a barrier the service doesn't leave by itself and has to be ordered to. After any
    // other answer the wait below is enough.
    if (answer && *answer == lifecycle::Seal::no_barrier)
        if (auto ordered = order_stop(pc, old); !ordered) return ordered;
    const auto stopped = poll_until(pc, exit_limit, [&]() -> Result<bool> {
        const auto now = pc.status(old.name);
        // Another process under this name means that the manager has started the service again, so
        // waiting on would be in vain.
        if (now && now->process && now->process != old.process)
            return fault("StopExit", {"новое поколение SCM после accepted stop"});
        // Both are needed: the manager reports the service as stopped, and the held process has
        // really ended.
        return now && lifecycle::is_stopped(*now) && pc.has_ended(old.process);
    });
    if (!stopped) return fail(stopped.error());
    if (!*stopped) {
        // It has agreed to go, and only a new start makes this PC reachable again.
        if (auto killed = kill_service(pc, old.process); !killed) return killed;
        // Reported as a failure even though the kill worked. still_runs is false then, which tells
        // the caller that the service has to be started again.
        return fault("StopExit", {"выход закреплённого P1 не подтверждён"});
    }
    end_helpers(pc, helpers);
    return {};
}

bool still_runs(Services& pc, const OldService& old) { return old.process && !pc.has_ended(old.process); }

Result<> kill_service(Services& pc, std::uint32_t process) {
    const auto has_ended = [&] { return pc.has_ended(process); };
    // A kill may fail because the process ended just before, and that is as good as a success.
    if (auto killed = pc.kill(process); !killed && !has_ended()) return fault("TerminateProcess", killed.error());
    // Terminating a process on Windows doesn't wait for its end, so that is awaited here for up to
    // 5 s.
    return *poll_until(pc, kill_limit, has_ended) ? Result<>()
                                                  : fault("UnprovenExit", {"запечатанный host не завершился"});
}

void end_helpers(Services& pc, const std::vector<std::uint32_t>& helpers) {
    const auto has_ended = [&](std::uint32_t helper) { return pc.has_ended(helper); };
    (void)poll_until(pc, helpers_limit, [&] { return std::ranges::all_of(helpers, has_ended); });
    // The 2 s above are shared, but each kill waits for itself: three helpers that refuse to go
    // can take 2 + 3 * 5 = 17 s. A failed kill is logged and the next helper still gets its turn.
    for (const auto helper : helpers)
        if (!has_ended(helper))
            if (const auto killed = kill_service(pc, helper); !killed) diag("{}", killed.error().text);
}

}  // namespace qz::install
