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
#include "lifecycle/running_programs.h"
#include "lifecycle/staged_names.h"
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

Result<> put_back(const Transaction& killed, const Backups& backups) {
    for (const auto& [program, copy] : backups)
        if (auto back = platform::rename_in(killed.install_folder, copy, program, true); !back)
            return fail(fmt::format("{} не возвращён: {}", program, back.error().text), back.error().code);
    return platform::flush(killed.install_folder);  // the journal that says so may lie on another disk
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

// The old programs that are still there; the service comes first.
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

// The service program of before that installation.
bool is_old_service_back(const Transaction& killed) {
    const auto& digest = killed.journal.origin.service_digest;
    return digest && component(killed.install_dir / product::service.name()).digest == digest;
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

Backups unproven_backups(const Transaction& killed) {
    if (killed.journal.phase >= Phase::Running) return {};
    return backups_of(killed);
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

Result<> undo_killed(Services& pc, Transaction& killed, bool is_known_bad) {
    auto& journal = killed.journal;
    const auto service = find_old_service(pc, true);  // whichever of the two it is by now
    if (!service) return fail(service.error());
    // The old service program comes back first: once its copy has gone, all the others follow.
    const auto& copy = journal.paths.service_backup;
    const bool goes_back = is_known_bad || (copy && !is_there(killed, *copy));
    const bool works = *service && !goes_back && is_ready(pc, **service);
    const auto backups = works ? Backups() : unproven_backups(killed);
    const bool is_new = *service && !goes_back && backups.empty() && journal.phase >= Phase::WindowPublished;
    if (*service && !works) {
        if (!backups.empty()) {
            if (auto stopped = stop_new_service(pc); !stopped) return stopped;
            if (auto back = put_back(killed, backups); !back) {
                // Those that are there may work, too: the disk takes no more writes, say.
                if (const auto runs = restore_old_service(pc, *service); !runs) diag("{}", runs.error().text);
                return back;
            }
        }
        if (is_old_service_back(killed))
            if (auto back = restore_trust_files(killed); !back) return back;
        if (auto runs = restore_old_service(pc, *service); !runs) return runs;
    }
    if (is_new) {
        const bool starts_at_sign_in = !exists(killed.state_dir / "autorun.off");
        if (const auto added = add_system_entries(killed.install_dir, {}, starts_at_sign_in); !added)
            diag("{}", added.error().text);
    }
    // Also of the old one, where the new one had been committed: another may be installed by hand that is as old.
    if (is_new || (*service && !journal.committed)) journal.committed = installed_facts(killed.install_dir);
    journal.phase = is_new ? Phase::Committed : Phase::RolledBack;
    if (!journal.fault) journal.fault = "установщик был прерван";
    if (auto closed = records::write_install_journal(killed.state_dir, journal); !closed) return closed;
    clean_up(killed);
    diag("прерванная установка {}", is_new ? "завершена" : "отменена: работает прежняя версия");
    return {};
}

Unsettled last_installation() {
    auto journal = records::read_install_journal(platform::default_state_dir());
    if (!journal || !*journal) return Unsettled::nothing;
    const Transaction last{.install_dir = setup::install_dir(), .journal = std::move(**journal)};
    if (!last.journal.is_final())
        return lifecycle::installation_complete(last.install_dir) ? Unsettled::killed : Unsettled::nothing;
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
    return undo_killed(*services_of_this_pc(), *last->found, true);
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
