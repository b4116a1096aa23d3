/*
 * Writes the service's registration, starts the service and proves that it stays up, or takes both
 * back. start_service relies on what register_service wrote, since it ends by comparing the
 * registration with the same registration_of value. When an installation is undone,
 * stop_new_service comes first and restore_old_service last, with the program files exchanged in
 * between. The helper start serves the new and the old service alike and hands back a process
 * number that is already held, so later questions by that number mean the same process.
 */
#include "lifecycle/install/new_service.h"

#include <fmt/format.h>

#include "base/product.h"
#include "diag/log.h"
#include "lifecycle/registration.h"
#include "platform/errors.h"
#include "records/fault.h"

namespace qz::install {
namespace {

using setup::fault;

constexpr auto start_limit = 20s, ready_limit = 20s, stop_limit = 45s;
constexpr auto trial = 3s;  // a release that can't run here crashes early, and nobody would take it back later
constexpr auto own_name = product::service_names.front();

const std::vector<std::uint32_t> after_crashes{5000, 10000, 30000};  // ms

// The quotes keep a path with spaces in one piece: C:\A B\s.exe is registered as "C:\A B\s.exe".
// register_service and start_service must both take the value from here, or the comparison at the
// end of the start fails.
platform::ServiceConfig registration_of(const platform::Path& image) {
    return {
        .command = fmt::format("\"{}\"", image.native()), .display_name = "Q-Service", .restart_after = after_crashes};
}

// Changes what is there and creates a registration just where the name is missing, so any other
// error of configure is passed on without trying to create.
Result<> write_registration(Services& pc, std::string_view name, const platform::ServiceConfig& config) {
    auto written = pc.configure(name, config);
    if (!written && written.error().code == platform::service_missing) written = pc.create(name, config);
    return written ? written : fault("ChangeServiceConfig", written.error());
}

// Its process, which is held.
Result<std::uint32_t> start(Services& pc, std::string_view name) {
    // Declared outside the lambda so that the last refusal can still be reported when the time
    // runs out.
    Result<> started;
    const auto taken = poll_until(pc, start_limit, [&]() -> Result<bool> {
        started = pc.start(name);
        // The manager starts its services by itself.
        if (started || started.error().code == platform::service_runs) return true;
        if (started.error().code == platform::missing) return false;  // it isn't up yet
        return fault("StartService", started.error());
    });
    // An error means that the lambda gave up at once. A false value means that start_limit passed,
    // and then `started` holds the reason.
    if (!taken) return fail(taken.error());
    if (!*taken) return fault("StartService", started.error());

    platform::ServiceStatus status;
    const auto runs = poll_until(pc, start_limit, [&]() -> Result<bool> {
        const auto now = pc.status(name);
        if (!now) return fault("QueryStatus", now.error());
        status = *now;
        // Just a pending start is waited for. A service that has already stopped again ends the
        // wait at once instead of using up the 20 s.
        if (status.state == platform::service_start_pending) return false;
        return status.state == platform::service_running && status.process
                   ? Result<bool>(true)
                   : fault("Running", {"SCM не подтвердил Running"});
    });
    if (!runs) return fail(runs.error());
    if (!*runs) return fault("Running", {"SCM не подтвердил Running"});
    // Windows may give the number of an ended process to another one. Held from here on, it can be
    // compared and asked about later.
    if (auto held = pc.hold(status.process); !held) return fault("RunningGeneration", held.error());
    return status.process;
}

}  // namespace

// The new registration is written before the old name is removed, so a failure of the first step
// leaves the old one as it was. Under the same name the first step has already overwritten it, and
// nothing is left to remove.
Result<> register_service(Services& pc, const platform::Path& image, const std::optional<OldService>& old) {
    if (auto written = write_registration(pc, own_name, registration_of(image)); !written) return written;
    if (!old || old->name == own_name) return {};
    const auto removed = pc.remove(old->name);
    return removed || lifecycle::is_gone(removed.error()) ? Result<>() : fault("DeleteService", removed.error());
}

// The waits add up to about 63 s at worst, besides starting the manager: twice 20 s in start, 20 s
// for readiness and the 3 s of the trial.
Result<> start_service(Services& pc, const platform::Path& image) {
    if (auto runs = pc.run_manager(true); !runs) return fault("StartManager", runs.error());
    const auto process = start(pc, own_name);
    if (!process) return fail(process.error());
    if (!pc.runs(*process, image)) return fault("RunningImage", {"P2/image не подтверждены"});
    const auto has_ended = [&] { return pc.has_ended(*process); };
    const auto ready = poll_until(pc, ready_limit, [&]() -> Result<bool> {
        // Without this a service that crashes while it starts would be asked in vain until
        // ready_limit.
        if (has_ended()) return fault("Ready", {"служба покинула Running до готовности"});
        return pc.is_ready(*process);
    });
    if (!ready) return fail(ready.error());
    if (!*ready) return fault("Ready", {"готовность не подтверждена"});
    // Here true is the bad outcome: the process ended within the trial. A good start therefore
    // takes the whole 3 s.
    if (*poll_until(pc, trial, has_ended)) return fault("Ready", {"служба завершилась сразу после запуска"});
    // The manager restarts a crashed service by itself, so a running state proves little. The
    // process must still be the one that was held and found ready.
    const auto now = pc.status(own_name);
    if (!now || now->process != *process) return fault("ReadyGeneration", {"поколение сменилось при подтверждении"});
    return pc.config(own_name) == registration_of(image) ? Result<>()
                                                         : fault("ConfigDrift", {"регистрация изменилась"});
}

Result<> stop_new_service(Services& pc) {
    const auto status = pc.status(own_name);
    if (!status) return lifecycle::is_gone(status.error()) ? Result<>() : fault("QueryStatus", status.error());
    if (!status->process) return {};
    if (auto held = pc.hold(status->process); !held) return fault("Unproven", held.error());
    // Or the manager takes a violent end for a crash.
    auto config = pc.config(own_name);
    // Switching the restarts off may fail without stopping the undoing, so that is just logged.
    // restore_old_service fills an empty list again.
    if (config) config->restart_after.clear();
    if (const auto quiet = config ? pc.configure(own_name, *config) : fail(config.error()); !quiet)
        diag("новая служба может запуститься ещё раз: {}", quiet.error().text);

    // Listed before the stop, because end_helpers needs their numbers after the service has gone.
    const auto helpers = pc.helpers_of(status->process);
    const auto has_ended = [&] { return pc.has_ended(status->process); };
    // If the order to stop is refused, the 45 s aren't waited for and the process is killed right
    // away.
    if (!pc.stop(own_name) || !*poll_until(pc, stop_limit, has_ended)) {
        diag("новая служба не остановилась сама и завершается принудительно");
        if (auto killed = kill_service(pc, status->process); !killed) return killed;
    }
    end_helpers(pc, helpers);
    return {};
}

// Today's name is removed unless the old service had it too. In that case its registration was
// overwritten in place and is written back below.
Result<> restore_old_service(Services& pc, const std::optional<OldService>& old) {
    if (!old || old->name != own_name)
        if (auto removed = pc.remove(own_name); !removed && !lifecycle::is_gone(removed.error()))
            return fault("DeleteService", removed.error());
    if (!old) return pc.end_manager();
    auto config = old->config;
    // An undoing that was killed itself had switched that off.
    if (config.restart_after.empty()) config.restart_after = after_crashes;
    // A registration that can't be read counts as different and is written again.
    if (const auto now = pc.config(old->name); now != config)
        if (auto written = write_registration(pc, old->name, config); !written) {
            // Where the disk is full the registration that there is has to do.
            if (!now || now->command != config.command) return written;
            diag("{}", written.error().text);
        }
    // A service that was stopped when it was found gets its registration back but isn't started.
    if (!old->is_wanted) return {};
    // The manager that was there may run on, and that's enough.
    if (const auto runs = pc.run_manager(false); !runs) diag("{}", runs.error().text);
    const auto process = start(pc, old->name);
    return process ? Result<>() : fail(process.error());
}

}  // namespace qz::install
