#include "lifecycle/install/installation.h"

#include <fmt/format.h>

#include <ranges>

#include "base/product.h"
#include "base/secret.h"
#include "base/text.h"
#include "diag/log.h"
#include "lifecycle/install/guards.h"
#include "lifecycle/install/new_service.h"
#include "lifecycle/install/programs.h"
#include "lifecycle/install/recovery.h"
#include "lifecycle/install/system_entries.h"
#include "lifecycle/install/trust_files.h"
#include "lifecycle/install/window_plan.h"
#include "lifecycle/install_report.h"
#include "lifecycle/installation_gate.h"
#include "lifecycle/running_programs.h"
#include "lifecycle/service_manager.h"
#include "lifecycle/staged_names.h"
#include "platform/errors.h"
#include "platform/program_version.h"
#include "proto/sha256.h"
#include "records/protection.h"
#include "records/trusted_files.h"
#include "state/device_key.h"
#include "state/state_folder.h"

namespace qz::install {
namespace {

using records::InstallJournal;
using Phase = InstallJournal::Phase;
using Stage = records::RelaunchPlan::Stage;

constexpr std::uint64_t largest_program = 128 << 20;
constexpr std::size_t longest_fault = 512;  // characters in the journal
constexpr auto people_limit = 5s;           // for a new service manager to find out who is logged on
constexpr auto watcher_limit = 2s;          // to end once it is killed

std::string digest_of(ByteView program) { return to_hex(proto::sha256(program)); }

Result<platform::Handle> open_install_folder(const platform::Path& folder) {
    if (const auto parent = folder.parent_path(); is_symlink(symlink_status(parent)))
        return fail(fmt::format(
            "{0} — ссылка, а по ссылкам программа не устанавливается. Подключите нужную папку вместо неё: "
            "sudo rm {0} && sudo mkdir {0} && echo '{1} {0} none bind' | sudo tee -a /etc/fstab && sudo mount {0}",
            parent.native(), canonical(parent).native()));
    if (auto made = setup::acl::ensure_dir(folder); !made)
        return fail("папка установки не создана: " + made.error().text);
    auto held = setup::hold_install_directory(folder);
    if (!held) return held;
    // People start their window from here, whatever the administrator's own habits are.
    if (auto open = setup::acl::secure(folder, setup::acl::folder_access(setup::acl::FolderUse::readable)); !open)
        return fail(open.error());
    return held;
}

// One that can't be read must not forbid the repair.
Result<std::optional<InstallJournal>> last_journal(const platform::Path& state_dir) {
    auto journal = records::read_install_journal(state_dir);
    if (journal) return journal;
    const auto file = state_dir / records::install_journal_name;
    if (auto moved = setup::acl::quarantine_untrusted(file); !moved)
        return fail(fmt::format("{}: битый журнал не перенесён в карантин: {}", file.native(), moved.error().text));
    diag("битый журнал транзакции {} перенесён в карантин: {}", file.native(), journal.error().text);
    return std::nullopt;
}

void enter(Transaction& installation, Phase phase, std::string_view fault = {}) {
    installation.journal.phase = phase;
    installation.journal.fault.reset();
    if (!fault.empty()) installation.journal.fault = first_chars(fault, longest_fault);
    if (const auto written = records::write_install_journal(installation.state_dir, installation.journal); !written)
        diag("журнал транзакции не обновлён: {}", written.error().text);
}

Result<> stage_programs(Transaction& installation, const Carried& carried) {
    const auto stage = [&](std::string_view name, ByteView content) {
        auto program = stage_program(installation, std::string(name), content);
        if (!program) return Result<>(fail(program.error()));
        installation.programs.push_back(std::move(*program));
        return try_program(installation, installation.programs.back().staged, name);
    };
    for (const auto& [name, content] : carried.programs)
        if (auto staged = stage(name, content); !staged) return staged;
    const auto own = platform::read_plain_file("/proc/self/exe", largest_program + 1);
    if (!own) return fail("окно не прочитано полностью: " + own.error().text);
    if (own->size() > largest_program) return fail("недопустимый размер оконного EXE");
    if (auto staged = stage(product::client.name(), *own); !staged) return staged;
    return try_old_programs(installation);
}

// No service starts with a damaged one.
Result<> check_device_key(const platform::Path& state_dir) {
    const auto file = state_dir / "device.key";
    auto content = setup::read_trusted_service_file(file, 65536);
    if (!content) return fail(content.error());
    if (!*content) return {};
    const SecretBytes key(std::move(**content));
    if (const auto opened = open_seed(key.reveal()); !opened)
        return fail(fmt::format("{}. Без ключа этот ПК получит новый номер: sudo rm {} — затем повторите установку",
                                opened.error().text, file.native()));
    return {};
}

// Nothing that is installed changes in here.
Result<> prepare(Transaction& installation, const Request& request, const std::optional<InstallJournal>& last) {
    const auto &install_dir = installation.install_dir, &state_dir = installation.state_dir;
    if (auto parent = setup::acl::ensure_dir(state_dir.parent_path()); !parent) return fail(parent.error());
    if (auto ready = host_steps::prepare_state_dir(state_dir, true); !ready) return ready;
    if (auto fit = check_trust_files(state_dir, request.may_replace_trust); !fit) return fit;
    if (auto key = check_device_key(state_dir); !key) return key;

    const auto nonce = lifecycle::new_launch_transaction();
    if (!nonce) return fail(nonce.error());
    auto windows = plan_windows(state_dir, *nonce, request.window ? request.window->target : request.initiator);
    if (!windows) return fail(windows.error());
    installation.windows = std::move(*windows);
    if (request.window)
        if (auto there = request.window->confirm(); !there) return there;

    const auto path_of = [&](const std::string& name) { return (install_dir / name).native(); };
    const auto service = install_dir / product::service.name(), window = install_dir / product::client.name();
    auto& journal = installation.journal;
    journal = {.nonce = *nonce,
               .created = std::uint64_t(unix_seconds()),
               .paths = {.service_destination = service, .window_destination = window},
               .committed = last ? last->committed : std::nullopt};
    const auto old = setup::read_install_artifact(service);
    if (!old) return fail(old.error());
    if (*old)
        journal.origin = {.service_image = service,
                          .service_digest = digest_of(**old),
                          .service_version = platform::program_version(service)};
    if (exists(window)) journal.origin.window_image = window;
    const auto kept = copies_on_trial(install_dir, last);
    // A release on trial that is installed once more gives way to the same programs as before.
    if (*old && !kept.empty() && std::ranges::equal(**old, request.carried.programs.back().content)) {
        journal.created = last->created;
        journal.origin = last->origin;
        journal.paths = last->paths;
    }
    // Should this be killed meanwhile, a release on trial can still be taken back by its own journal.
    if (kept.empty())
        if (auto written = records::write_install_journal(state_dir, journal); !written) return written;

    sweep_staged(installation.install_folder, kept);
    if (auto staged = stage_programs(installation, request.carried); !staged) return staged;
    const auto &new_service = installation.programs.end()[-2], &new_window = installation.programs.back();
    journal.paths.service_staged = path_of(new_service.staged);
    journal.paths.service_backup = new_service.backup.transform(path_of);
    journal.paths.window_staged = path_of(new_window.staged);
    journal.paths.window_backup = new_window.backup.transform(path_of);
    return records::write_install_journal(state_dir, journal);
}

// With the old service stopped.
Result<> publish(Services& pc, Transaction& installation, const std::optional<OldService>& old) {
    auto& window = installation.programs.back();
    for (auto& program : installation.programs)
        if (&program != &window)
            if (auto there = put_in_place(installation, program); !there) return there;
    // Last: should this be killed, the new service manager knows how to put the old ones back.
    if (auto written = write_trust_files(installation); !written) return written;
    enter(installation, Phase::ServicePublished);

    // A PC may install as it starts, while people sign in: their windows are new.
    auto& windows = installation.windows;
    if (auto now = plan_windows(installation.state_dir, windows.nonce, windows.initial)) windows = std::move(*now);
    if (auto planned = write_window_plan(installation.state_dir, windows); !planned) return planned;
    if (const auto closed = lifecycle::close_installed_windows(); !closed) diag("{}", closed.error().text);
    if (auto there = put_in_place(installation, window); !there) return there;
    enter(installation, Phase::WindowPublished);

    const auto image = installation.install_dir / product::service.name();
    if (auto registered = register_service(pc, image, old); !registered) return registered;
    enter(installation, Phase::Registered);
    if (const auto runs = start_service(pc, image); !runs) {
        diag("{}", runs.error().text);
        return fail(lifecycle::pc_goes_off() ? "компьютер выключался" : "новая служба не запустилась");
    }
    enter(installation, Phase::Running);
    return {};
}

// Nobody has noticed anything yet: what the last installation has left holds, be it a release on trial or closed
// windows.
std::unexpected<Error> refuse(Transaction& installation, const std::optional<InstallJournal>& last, const Error& why) {
    if (installation.journal.nonce != ByteArray<16>()) {
        if (last) installation.journal = *last;
        enter(installation, last ? last->phase : Phase::Cancelled, why.text);
        clean_up(installation);
    }
    return fail(why);
}

std::unexpected<Error> go_back(Services& pc, Transaction& installation, const std::optional<OldService>& old,
                               const Error& why) {
    // The old service tells people why as soon as it runs.
    enter(installation, installation.journal.phase, why.text);
    auto text = "установка не завершена: " + why.text;
    // The service manager goes on with it.
    if (const auto back = take_back(pc, installation, old); !back) text += "; не отменено: " + back.error().text;
    // Also what an earlier installer had closed that was killed.
    const auto windows = records::read_relaunch_plan(installation.state_dir);
    if (windows && *windows && (*windows)->stage == Stage::Prepared)
        if (const auto settled = settle_window_plan(installation.state_dir, (*windows)->nonce, Stage::Rollback);
            !settled)
            diag("{}", settled.error().text);
    return fail(std::move(text));
}

// Of earlier versions: programs under other names, and the server's address, which is part of the build now.
void remove_old_files(const Transaction& installation) {
    std::error_code error;
    std::filesystem::remove(installation.state_dir / "server.conf", error);
    if (error) diag("прежний server.conf не выметен: {}", error.message());
    for (const auto& program : {product::service, product::client})
        for (const auto name : program.names | std::views::drop(1)) {
            const auto removed = platform::remove_in(installation.install_folder, std::string(name));
            if (!removed && removed.error().code != platform::missing)
                diag("старый образ не выметен {}: {}", name, removed.error().text);
        }
}

// The new service runs: nothing is taken back any more.
Result<> finish(Transaction& installation, const Carried& carried) {
    const auto incomplete = [](const Error& why) {
        return fail(
            fmt::format("{}; дополнительные шаги не завершены, rollback не выполнялся; окна остаются Prepared, "
                        "откройте их вручную: {}",
                        lifecycle::service_works, why.text));
    };
    const auto &install_dir = installation.install_dir, &state_dir = installation.state_dir;
    remove_old_files(installation);
    if (auto added = add_system_entries(install_dir, carried.icon, !exists(state_dir / "autorun.off")); !added)
        return incomplete(added.error());
    if (auto settled = settle_window_plan(state_dir, installation.journal.nonce, Stage::Forward); !settled)
        return fail(
            fmt::format("{}; rollback не выполнялся; итоговая запись marker не подтверждена (исход на диске "
                        "неизвестен), автоматическое восстановление окон не гарантируется: {}",
                        lifecycle::service_works, settled.error().text));
    auto& journal = installation.journal;
    journal.phase = Phase::Committed;
    journal.committed = installed_facts(install_dir);
    auto written = records::write_install_journal(state_dir, journal);
    if (!written) {
        diag("терминальная запись журнала: повтор после отказа: {}", written.error().text);
        written = records::write_install_journal(state_dir, journal);
    }
    if (!written) return incomplete(written.error());
    clean_up(installation);
    return {};
}

}  // namespace

Result<> install(Services& pc, const Request& request) {
    Transaction installation{.install_dir = setup::install_dir(), .state_dir = platform::default_state_dir()};
    auto folder = open_install_folder(installation.install_dir);
    if (!folder) return fail(folder.error());
    installation.install_folder = std::move(*folder);
    move_squatters_aside(installation.install_dir, installation.install_folder);
    const auto lock = lifecycle::take_install_lock(installation.install_dir);
    if (!lock) return fail(lock.error());
    auto last = last_journal(installation.state_dir);
    if (!last) return fail(last.error());
    const bool was_interrupted = *last && !(*last)->is_final();
    if (was_interrupted) {
        installation.journal = **last;
        const auto undone = undo_killed(pc, installation);
        if (!undone) diag("прерванная установка не отменена: {}", undone.error().text);
        // Without the old programs nothing could be taken back.
        if (!undone && !backups_of(installation).empty()) return undone;
        *last = std::exchange(installation.journal, {});
    }
    auto fit = refuse_downgrade(installation.install_dir, *last ? (*last)->committed : std::nullopt);
    if (fit) fit = check_free(pc);
    if (fit) fit = prepare(installation, request, *last);
    if (!fit) return refuse(installation, *last, fit.error());
    const auto old = find_old_service(pc, was_interrupted);
    if (!old) return refuse(installation, *last, old.error());
    const auto watcher = start_watching(pc, installation.install_dir / installation.programs.back().staged);
    auto done = *old ? stop_old_service(pc, **old) : Result<>();
    if (!done && *old && still_runs(pc, **old)) return refuse(installation, *last, done.error());
    if (done) {
        enter(installation, Phase::ServiceRetired);
        done = publish(pc, installation, *old);
    }
    const auto finished =
        done ? finish(installation, request.carried) : Result<>(go_back(pc, installation, *old, done.error()));
    if (watcher && installation.journal.is_final() && watcher->kill())
        (void)watcher->wait(watcher_limit);  // until then it looks like an open window
    // The service opens the windows as soon as the lock is free.
    (void)poll_until(pc, people_limit, [&] { return knows_people(installation.windows); });
    return finished;
}

}  // namespace qz::install
