#include "lifecycle/removal.h"

#include <fmt/ranges.h>

#include <algorithm>

#include "base/product.h"
#include "diag/log.h"
#include "lifecycle/install/trust_files.h"
#include "lifecycle/install_seal.h"
#include "lifecycle/installation_gate.h"
#include "lifecycle/orphans.h"
#include "lifecycle/retirement.h"
#include "lifecycle/running_programs.h"
#include "lifecycle/service_manager.h"
#include "lifecycle/staged_names.h"
#include "lifecycle/system_files.h"
#include "platform/errors.h"
#include "platform/firewall.h"
#include "records/install_journal.h"
#include "records/removal_receipt.h"
#include "records/trusted_files.h"
#include "state/staging.h"

namespace qz::lifecycle {
namespace {

using platform::Path;

// Everything that was ever installed, under the names of its time, except the service program of today.
const std::vector<std::string> other_programs = [] {
    std::vector<std::string> names;
    for (const auto& program : product::programs)
        for (const auto name : program.names)
            if (name != product::service.name()) names.emplace_back(name);
    return names;
}();

Result<Path> real_path(const Path& path) {
    std::error_code error;
    auto real = std::filesystem::canonical(path, error);
    if (error) return fail(fmt::format("{}: канонический путь: {}", path.native(), error.message()));
    return real;
}

// For administrators; nothing depends on it.
void record(records::RemovalReceipt& receipt, const std::string& name) {
    const auto known = std::ranges::find(receipt.entries, name, &records::RemovalReceipt::Entry::name);
    if (known == receipt.entries.end()) receipt.entries.push_back({name});
    if (const auto written = write_removal_receipt(platform::default_state_dir(), receipt); !written)
        diag("{}", written.error().text);
}

Result<> remove_program(const Installation& installation, records::RemovalReceipt& receipt, const std::string& name) {
    const auto removed = platform::remove_in(installation.held_folder, name);
    if (!removed && removed.error().code == platform::missing) return {};
    if (!removed)
        return fail(fmt::format("не удалён {}: {}", (installation.folder / name).native(), removed.error().text));
    record(receipt, name);
    return {};
}

// Collects what goes wrong, so that everything is tried.
struct Failures : std::vector<std::string> {
    void note(const Result<>& done) {
        if (!done) push_back(done.error().text);
    }
    Result<> outcome() const { return empty() ? Result<>() : fail(fmt::format("{}", fmt::join(*this, "; "))); }
};

void remove_files_elsewhere(Failures& failures) {
    for (const auto file : {SystemFile::autostart, SystemFile::admin_menu, SystemFile::icon, SystemFile::raising_rights,
                            SystemFile::ufw_profile, SystemFile::firewalld_profile})
        failures.note(remove_system_file(file));
    failures.note(platform::forget_incoming());
    failures.note(setup::update_staging::clear(platform::default_state_dir()));
    failures.note(records::delete_install_journal(platform::default_state_dir()));
    install::forget_old_key(platform::default_state_dir());
}

// The installed programs were deleted by other means. `reason`: why there is no installation to remove.
Result<> remove_remains(const std::string& reason) {
    if (!installation_complete(setup::install_dir())) return fail(reason);
    const auto orphans = find_orphans(setup::install_dir());
    const auto removed = orphans ? remove_orphans(*orphans) : fail(orphans.error());
    if (!removed) return fail(reason + "; " + removed.error().text);
    Failures failures;
    failures.note(close_installed_windows());
    failures.note(end_service_manager());
    remove_files_elsewhere(failures);
    return failures.empty() ? remove_system_file(SystemFile::client_menu) : failures.outcome();
}

}  // namespace

Result<Installation> hold_installation(const Path& program) {
    Installation installation{.folder = setup::install_dir()};
    auto folder = setup::hold_install_directory(installation.folder);
    if (!folder) return fail(folder.error());
    installation.held_folder = std::move(*folder);
    auto lock = take_install_lock(installation.folder);
    if (!lock) return fail(lock.error());
    installation.lock = std::move(*lock);

    const auto running = real_path(program);
    if (!running) return fail(running.error());
    const auto installed = real_path(installation.folder / product::service.name());
    if (!installed) return fail(installed.error());
    if (*running != *installed)
        return fail("удаление разрешено только штатной службой из машинного каталога Q-Zandrel");

    for (const auto& each : product::programs)
        for (const auto name : each.names)
            if (auto trusted = setup::acl::retain_policy(installation.folder / name, {}); !trusted)
                return fail(fmt::format("{}: {}", (installation.folder / name).native(), trusted.error().text));
    return installation;
}

Result<> remove_product() {
    const auto installation = hold_installation(platform::own_image());
    if (!installation) return remove_remains(installation.error().text);

    Failures failures;
    auto retired = check_services();
    if (retired) {
        failures.note(close_installed_windows());
        retired = retire_services();
    }
    if (!retired)
        return fail(retired.error().text + "; файлы и запись в списке программ сохранены — повторите штатное удаление");
    // What keeps people's clipboards, services that they have started themselves, and what was opened meanwhile.
    failures.note(end_programs(running_programs(), 2s));
    remove_files_elsewhere(failures);

    auto receipt = records::open_removal_receipt(platform::default_state_dir(),
                                                 new_launch_transaction().value_or(ByteArray<16>()));
    for (const auto& name : other_programs) failures.note(remove_program(*installation, receipt, name));
    if (const auto names = platform::names_in(installation->held_folder)) {
        for (const auto& name : *names)
            if (is_staged(name)) failures.note(platform::remove_in(installation->held_folder, name));
    } else {
        failures.note(fail(fmt::format("{}: {}", installation->folder.native(), names.error().text)));
    }
    if (!failures.empty()) return failures.outcome();

    if (auto removed = remove_system_file(SystemFile::client_menu); !removed) return removed;
    receipt.finished = true;
    if (auto removed = remove_program(*installation, receipt, std::string(product::service.name())); !removed)
        return removed;
    // With what remains from here on nothing could be repeated.
    if (const auto removed = platform::remove_in(installation->held_folder, install_lock_name); !removed)
        diag("{}", removed.error().text);
    return {};
}

}  // namespace qz::lifecycle
