#include "lifecycle/install/recovery.h"

#include <thread>

#include "base/product.h"
#include "diag/log.h"
#include "lifecycle/install/new_service.h"
#include "lifecycle/install/programs.h"
#include "lifecycle/install/system_entries.h"
#include "lifecycle/install/trust_files.h"
#include "lifecycle/install/window_plan.h"
#include "lifecycle/installation_gate.h"
#include "lifecycle/registration.h"
#include "lifecycle/running_programs.h"
#include "lifecycle/staged_names.h"
#include "platform/errors.h"
#include "platform/program_version.h"
#include "proto/sha256.h"
#include "records/trusted_files.h"

namespace qz::install {
namespace {

using records::InstallJournal;
using Phase = InstallJournal::Phase;

constexpr auto ready_limit = 5s;                                                  // for a service that runs already
constexpr Clock::duration start_limit = 5s, look_again = 100ms, try_again = 10s;  // of who watches over an installation
constexpr int most_tries = 10;

bool is_ready(Services& pc, const OldService& service) {
    if (!service.process) return false;
    const auto ready = [&]() -> Result<bool> {
        if (pc.has_ended(service.process)) return fail("");
        return pc.is_ready(service.process);
    };
    return poll_until(pc, ready_limit, ready).value_or(false);
}

InstallJournal::Component component(const platform::Path& program) {
    const auto content = setup::read_install_artifact(program);
    if (!content || !*content) return {.present = exists(program)};
    return {.present = true, .version = platform::program_version(program), .digest = to_hex(proto::sha256(**content))};
}

bool is_there(const Transaction& installation, const platform::Path& copy) {
    return copy.parent_path() == installation.install_dir && lifecycle::is_staged(copy.filename().native()) &&
           setup::acl::retain_policy(copy, {}).value_or(std::nullopt);
}

// There is a service to go back to.
bool is_on_trial(const Transaction& installation) {
    const auto& copy = installation.journal.paths.service_backup;
    return installation.journal.phase == Phase::Committed && copy && is_there(installation, *copy);
}

struct LastInstallation {
    platform::Handle lock;
    std::optional<Transaction> found;
};

// Nobody else works on it meanwhile.
Result<LastInstallation> hold_last_installation() {
    Transaction last{.install_dir = setup::install_dir(), .state_dir = platform::default_state_dir()};
    auto folder = setup::hold_install_directory(last.install_dir);
    if (!folder) return fail(folder.error());
    last.install_folder = std::move(*folder);
    auto lock = lifecycle::take_install_lock(last.install_dir);
    if (!lock) return fail(lock.error());
    auto journal = records::read_install_journal(last.state_dir);
    if (!journal) return fail(journal.error());
    if (!*journal) return LastInstallation{std::move(*lock), {}};
    last.journal = std::move(**journal);
    return LastInstallation{std::move(*lock), std::move(last)};
}

// The new service has worked: it stays, unless it starts no more.
bool is_proven(const Transaction& last) { return last.journal.phase >= Phase::Running; }

// What ran before lies in its place again, or there was nothing.
bool is_undone(const Transaction& last) {
    const auto service = component(last.install_dir / product::service.name());
    return !is_proven(last) && service.digest == last.journal.origin.service_digest;
}

// At any moment the old or the new program lies there.
Result<> put_back(const Transaction& last, const Backups& backups) {
    const auto& folder = last.install_folder;
    for (const auto& [program, copy] : backups) {
        // One that was never replaced may be one that can't be.
        const auto old = setup::read_install_artifact(last.install_dir / copy);
        const bool is_old = old && setup::read_install_artifact(last.install_dir / program).value_or(Bytes()) == *old;
        const auto back = is_old ? platform::remove_in(folder, copy) : platform::rename_in(folder, copy, program, true);
        if (!back) return fail(fmt::format("{} не возвращён: {}", program, back.error().text), back.error().code);
    }
    return {};
}

// Programs that there were none of before.
Result<> remove_surplus(const Transaction& last) {
    const auto& origin = last.journal.origin;
    for (const auto& program :
         {product::service, product::service_manager, product::clipboard_keeper, product::client}) {
        if (program.role ? origin.window_image : origin.service_image) continue;
        const auto gone = platform::remove_in(last.install_folder, std::string(program.name()));
        if (!gone && gone.error().code != platform::missing)
            return fail(fmt::format("{} не удалён: {}", program.name(), gone.error().text), gone.error().code);
    }
    return {};
}

// Whichever programs there are by now stay.
Result<> settle(Transaction& last) {
    auto& journal = last.journal;
    const bool is_new = !is_undone(last);
    if (is_new) {
        const bool starts_at_sign_in = !exists(last.state_dir / "autorun.off");
        if (const auto added = add_system_entries(last.install_dir, {}, starts_at_sign_in); !added)
            diag("{}", added.error().text);
    }
    // Also of the old one, where the new one had been committed: another may be installed by hand that is as old.
    if (is_new || (journal.origin.service_image && !journal.committed))
        journal.committed = installed_facts(last.install_dir);
    journal.phase = is_new ? Phase::Committed : Phase::RolledBack;
    if (!journal.fault) journal.fault = "установщик был прерван";
    if (auto written = records::write_install_journal(last.state_dir, journal); !written) return written;
    clean_up(last);
    diag("незавершённая установка {}", is_new ? "завершена" : "отменена: работает прежняя версия");
    return {};
}

}  // namespace

InstallJournal::Facts installed_facts(const platform::Path& install_dir) {
    const auto service = component(install_dir / product::service.name());
    return {.service_version = service.version.value_or(std::string(product::version)),
            .service_digest = service.digest.value_or(""),
            .window_version =
                platform::program_version(install_dir / product::client.name()).value_or(std::string(product::version)),
            .window_role = "client",
            .opposite_window = component(install_dir / product::admin.name())};
}

Backups backups_of(const Transaction& installation) {
    const auto& journal = installation.journal;
    const auto copy = [&](const auto& program) {
        return installation.install_dir / backup_name(journal, program.name());
    };
    // Earlier installers call these two as they like.
    const std::pair<product::Program, platform::Path> copies[] = {
        {product::service, journal.paths.service_backup.value_or("")},
        {product::service_manager, copy(product::service_manager)},
        {product::clipboard_keeper, copy(product::clipboard_keeper)},
        {product::client, journal.paths.window_backup.value_or("")}};
    Backups found;
    for (const auto& [program, copy] : copies)
        if (is_there(installation, copy)) found.emplace_back(program.name(), copy.filename());
    return found;
}

std::vector<std::string> copies_on_trial(const platform::Path& install_dir, const std::optional<InstallJournal>& last) {
    std::vector<std::string> copies;
    if (!last) return copies;
    const Transaction installation{.install_dir = install_dir, .journal = *last};
    if (is_on_trial(installation))
        for (auto& [program, copy] : backups_of(installation)) copies.push_back(std::move(copy));
    return copies;
}

void clean_up(const Transaction& installation) {
    const auto kept = copies_on_trial(installation.install_dir, installation.journal);
    if (kept.empty()) forget_old_key(installation.state_dir);
    sweep_staged(installation.install_folder, kept);
}

Result<> take_back(Services& pc, Transaction& last, const std::optional<OldService>& old) {
    const auto service = last.install_dir / product::service.name();
    const bool is_needed = old && lifecycle::service_binary_path(old->config.command) == service;
    const auto backups = is_proven(last) ? Backups() : backups_of(last);
    Result<> back;
    // Without copies to put back, the installed programs stay, and their service isn't stopped. The steps below may be
    // repeated any number of times.
    if (!backups.empty() || !is_needed) {
        // While it may run its files stay.
        if (auto stopped = stop_new_service(pc); !stopped) return stopped;
        back = put_back(last, backups);
        if (back && !is_needed) back = remove_surplus(last);
        if (back) back = platform::flush(last.install_folder);  // the journal that says so may lie on another disk
    }
    if (back && is_undone(last)) back = restore_trust_files(last);
    // Also after a failure: the programs that are there may work, as on a disk that takes no more writes.
    const auto runs = restore_old_service(pc, old);
    if (!back) return back;
    if (runs) return settle(last);
    if (is_proven(last)) {
        last.journal.phase = Phase::Registered;  // it starts no more: the next try puts the old one back
        if (const auto written = records::write_install_journal(last.state_dir, last.journal); !written)
            diag("{}", written.error().text);
    }
    return runs;
}

Result<> undo_killed(Services& pc, Transaction& killed) {
    const auto service = find_old_service(pc, true);  // whichever of the two it is by now
    if (!service) return fail(service.error());
    // The old service program comes back first: once its copy has gone, all the others follow.
    const auto& copy = killed.journal.paths.service_backup;
    const bool goes_back = copy && !is_there(killed, *copy);
    const bool works = *service && !goes_back && is_ready(pc, **service);
    return works ? settle(killed) : take_back(pc, killed, *service);
}

Unsettled last_installation() {
    auto journal = records::read_install_journal(platform::default_state_dir());
    if (!journal || !*journal) return Unsettled::nothing;
    const Transaction last{.install_dir = setup::install_dir(), .journal = std::move(**journal)};
    if (!last.journal.is_final())
        return lifecycle::installation_complete(last.install_dir) ? Unsettled::killed : Unsettled::at_work;
    return is_on_trial(last) ? Unsettled::on_trial : Unsettled::nothing;
}

Result<> undo_killed_installation() {
    auto last = hold_last_installation();
    if (!last) return fail(last.error());
    if (!last->found || last->found->journal.is_final()) return {};
    return undo_killed(*services_of_this_pc(), *last->found);
}

Result<> take_back_release() {
    auto last = hold_last_installation();
    if (!last) return fail(last.error());
    if (!last->found) return {};
    // One that was killed may have left a service manager that can't undo it. Where it had changed nothing yet, or no
    // old programs are left, only another installation helps: it needs the lock, and what the journal says of these.
    auto& journal = last->found->journal;
    const bool can_go_back = journal.is_final() ? is_on_trial(*last->found)
                                                : journal.phase > Phase::Prepared && !backups_of(*last->found).empty();
    if (!can_go_back) return {};
    const auto& state_dir = last->found->state_dir;
    const auto nonce = lifecycle::new_launch_transaction();
    if (!nonce) return fail(nonce.error());
    // From here on it counts as killed: whoever finds it goes on.
    journal.nonce = *nonce;
    journal.phase = Phase::Registered;
    journal.fault = "новая версия службы завершалась сбоем";
    journal.committed.reset();
    // On a full disk it is the old programs that make room.
    if (const auto written = records::write_install_journal(state_dir, journal); !written)
        diag("{}", written.error().text);
    // Windows of the new version don't go with the old service.
    const auto plan = plan_windows(state_dir, *nonce, {});
    if (const auto planned = plan ? write_window_plan(state_dir, *plan) : fail(plan.error()); !planned)
        diag("{}", planned.error().text);
    if (const auto closed = lifecycle::close_installed_windows(); !closed) diag("{}", closed.error().text);
    const auto pc = services_of_this_pc();
    const auto service = find_old_service(*pc, true);
    return service ? take_back(*pc, *last->found, *service) : fail(service.error());
}

void end_trial() {
    const auto last = hold_last_installation();
    if (!last || !last->found || !is_on_trial(*last->found)) return;
    forget_old_key(last->found->state_dir);
    sweep_staged(last->found->install_folder);
}

Result<platform::Child> start_watching(Services& pc, const platform::Path& installer) {
    auto watcher = platform::start({.program = installer,
                                    .arguments = {"--install-service", watch_option},
                                    .environment = platform::own_environment(),
                                    .outlives_service = true});
    // The file gets another name soon.
    if (watcher)
        (void)poll_until(pc, start_limit, [&] { return watcher->ended() || watcher->runs(installer); });
    else
        diag("за установкой никто не следит: {}", watcher.error().text);
    return watcher;
}

void watch_installation() {
    for (int tries = 0; tries < most_tries; ++tries, std::this_thread::sleep_for(try_again)) {
        while (!lifecycle::installation_complete(setup::install_dir())) std::this_thread::sleep_for(look_again);
        if (last_installation() != Unsettled::killed) return;
        const auto undone = undo_killed_installation();
        if (undone) return;
        diag("прерванная установка не отменена: {}", undone.error().text);
    }
}

}  // namespace qz::install
