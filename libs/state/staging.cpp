#include "state/staging.h"

#include <fmt/format.h>

#include <algorithm>

#include "diag/log.h"
#include "platform/errors.h"
#include "records/trusted_files.h"

namespace qz::setup {

using platform::FileIdentity;
using platform::Grant;

namespace acl {
namespace {

constexpr int wrong_rules = 21101;  // the code of a folder that strangers could use

// In which older versions made the state folder.
constexpr std::string_view older_state_forms[] = {
    "(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICIIO;FA;;;CO)(A;;0x1200af;;;BU)",
    "(A;OICIIO;GA;;;CO)(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;;0x1201bf;;;BU)",
    "(A;OICIIO;GA;;;CO)(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;;0x1200af;;;BU)",
    "(A;OICIIO;FA;;;CO)(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;;0x1201bf;;;BU)",
    "(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICIIO;FA;;;CO)",
    "(A;OICIIO;GA;;;CO)(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)",
};

std::vector<std::vector<Grant>> forms_of(FolderUse use) {
    std::vector<std::vector<Grant>> forms{folder_access(use).grants};
    if (use == FolderUse::state)
        for (const auto text : older_state_forms)
            forms.push_back(platform::parse_access(fmt::format("O:SYD:P{}", text))->grants);
    return forms;
}

// Where a grant came from, and its place among the others, make no difference.
std::vector<Grant> comparable(std::vector<Grant> grants) {
    for (auto& grant : grants) grant.flags &= ~Grant::inherited;
    std::ranges::sort(grants);
    return grants;
}

bool is_of_machine(const platform::Sid& owner) {
    return owner == platform::local_system || owner == platform::administrators;
}

}  // namespace

bool is_machine_directory(const Access& access, FolderUse use) {
    return access.is_protected && is_of_machine(access.owner) &&
           std::ranges::any_of(forms_of(use),
                               [&](const auto& form) { return comparable(access.grants) == comparable(form); });
}

bool has_machine_grants(const Access& access, FolderUse use) {
    const auto grants = comparable(access.grants);
    // Nothing is missing, and what there is besides gives no account more than the form does.
    return access.is_protected && std::ranges::any_of(forms_of(use), [&](const auto& form) {
               return std::ranges::all_of(
                          form, [&](const Grant& wanted) { return std::ranges::count(grants, wanted) > 0; }) &&
                      std::ranges::all_of(grants, [&](const Grant& grant) {
                          return std::ranges::any_of(form, [&](const Grant& allowed) {
                              return grant.who == allowed.who && !(grant.rights & ~allowed.rights) &&
                                     !(grant.flags & ~allowed.flags);
                          });
                      });
           });
}

Result<> create_private_machine_directory(const Path& folder, FolderUse use) {
    if (!platform::is_administrator())
        return fail("новый машинный staging создаётся только SYSTEM или повышенным установщиком");
    const auto parent = lock_chain(folder.parent_path());
    if (!parent) return fail(parent.error());
    const auto made = platform::create_folder(*parent, folder.filename(), folder_access(use));
    if (!made) return fail("закрытый каталог обновления не создан: " + made.error().text, made.error().code);
    return {};
}

Result<Handle> pin_staging_directory(const Path& folder, FolderUse use) {
    auto held = lock_chain(folder);
    if (!held) return held;
    const auto access = platform::read_access(*held);
    if (!access) return fail("дескриптор staging не прочитан: " + access.error().text);
    if (is_machine_directory(*access, use)) return held;

    const std::string wrong = use == FolderUse::state ? "state root не имеет точного штатного machine ACL"
                                                      : "новый staging не имеет точного private machine ACL";
    const bool only_owner = has_machine_grants(*access, use);
    acl_diag(fmt::format("pin {}: validate fail ({}); sddl={}; exact_dacl={}", folder.native(), wrong,
                         platform::to_text(*access), only_owner));
    // What strangers may have put into the state folder is judged file by file.
    if (!only_owner && use != FolderUse::state) return fail(wrong, wrong_rules);
    if (auto given_back = secure(folder, folder_access(use)); !given_back) {
        acl_diag("repair denied: " + given_back.error().text);
        return fail(wrong);
    }
    return held;
}

void acl_diag(std::string_view text) {
    const auto folder = platform::hold_folder(platform::program_data() / "Q-Zandrel");
    if (folder) platform::append_to(*folder, "acl-repair.log", as_bytes(std::string(text) + "\n"));
}

}  // namespace acl

namespace update_staging {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view folder_name = "updates-machine-v1", record_name = "staging-boundary.id",
                           record_tag = "QZSID1";

Result<Bytes> record_for(const StagingLease& lease) {
    Bytes record(record_tag.begin(), record_tag.end());
    for (const auto* folder : {&lease.root, &lease.staging}) {
        const auto found = platform::info_of(*folder);
        if (!found) return fail(found.error());
        for (const auto part : {found->identity.volume, found->identity.index_high, found->identity.index_low})
            append_le(record, part);
    }
    return record;
}

// Why the record does not confirm the folder: empty when it does, `missing` without a record.
Result<std::string> doubt_about(const StagingLease& lease) {
    const std::string name(record_name);
    const auto found = platform::info_of(lease.root, name);
    if (!found) return fail(found.error());
    if (found->kind != platform::FileKind::file) return "boundary не обычный файл";
    const auto file = platform::open_file(lease.root, name);
    if (!file) return "boundary не открыт: " + file.error().text;
    if (platform::read_access(*file) != acl::file_access(false)) return "boundary SD не эталонный";
    const auto content = platform::read_file(*file, 31);
    const auto wanted = record_for(lease);
    if (!wanted) return fail(wanted.error());
    if (!content || content->size() != wanted->size() || !as_text(*content).starts_with(record_tag))
        return "boundary содержимое повреждено";
    return *content == *wanted ? "" : "boundary identity отличается от удержанных root/leaf";
}

Result<> write_record(const StagingLease& lease) {
    const auto record = record_for(lease);
    if (!record) return fail(record.error());
    const auto file = platform::create_file(lease.root, std::string(record_name), acl::file_access(false));
    if (!file && file.error().code == platform::exists) return {};
    if (!file) return fail(fmt::format("{}: boundary запись не создана: {}", record_name, file.error().text));
    auto written = platform::write_file(*file, *record);
    if (written) written = platform::flush(*file);
    if (!written) return fail("boundary запись не записана: " + written.error().text);
    return {};
}

// Deletes all but the running program itself.
Result<> clear_staging_children(const StagingLease& lease) {
    const auto names = platform::names_in(lease.staging);
    if (!names) return fail(fmt::format("{}: {}", lease.folder.native(), names.error().text));
    const auto own = platform::own_image();
    for (const auto& name : *names) {
        std::error_code error;
        if (lease.folder / name != own) fs::remove_all(lease.folder / name, error);
        if (error)
            return fail(
                fmt::format("очистка pre-boundary staging {}: {}", (lease.folder / name).native(), error.message()));
    }
    return {};
}

}  // namespace

Result<StagingLease> prepare(const platform::Path& state_root, bool may_create) {
    StagingLease lease{state_root / folder_name, {}, {}};
    auto root = acl::pin_staging_directory(state_root, acl::FolderUse::state);
    if (!root) return fail(root.error());
    lease.root = std::move(*root);

    const auto found = platform::info_of(lease.root, lease.folder.filename());
    if (!found && found.error().code != platform::missing)
        return fail(fmt::format("{}: метаданные staging: {}", lease.folder.native(), found.error().text));
    if (!found && !may_create) return fail("новый staging отсутствует; применение без загрузки запрещено");
    const auto make = [&] { return acl::create_private_machine_directory(lease.folder, acl::FolderUse::closed); };
    const auto pin = [&] { return acl::pin_staging_directory(lease.folder, acl::FolderUse::closed); };
    if (!found)
        if (auto made = make(); !made) return fail(made.error());
    auto staging = pin();
    if (!staging && staging.error().code == acl::wrong_rules) {
        diag("{}: {}; каталог создаётся заново", lease.folder.native(), staging.error().text);
        auto renewed = platform::remove_tree(lease.root, lease.folder.filename());
        if (renewed) renewed = make();
        if (!renewed) return fail(renewed.error());
        staging = pin();
    }
    if (!staging) return fail(staging.error());
    lease.staging = std::move(*staging);

    auto doubt = doubt_about(lease);
    if (doubt && doubt->empty()) return lease;
    if (!doubt && doubt.error().code != platform::missing) return fail(doubt.error());
    if (doubt) {
        diag(
            "поколение staging не подтверждено ({}); недоверенная boundary запись изолируется и поколение создаётся "
            "заново",
            *doubt);
        if (auto moved = acl::quarantine_untrusted(state_root / record_name); !moved) return fail(moved.error());
    }
    if (auto cleared = clear_staging_children(lease); !cleared) return fail(cleared.error());
    if (auto written = write_record(lease); !written) return fail(written.error());
    doubt = doubt_about(lease);
    if (!doubt) return fail("boundary запись исчезла во время восстановления");
    if (!doubt->empty()) return fail("поколение staging не подтверждено после восстановления: " + *doubt);
    return lease;
}

Result<> clear(const platform::Path& state_root) {
    StagingLease lease{state_root / folder_name, {}, {}};
    auto staging = acl::pin_staging_directory(lease.folder, acl::FolderUse::closed);
    if (!staging) return {};  // there is none, or it is not ours
    lease.staging = std::move(*staging);
    return clear_staging_children(lease);
}

}  // namespace update_staging
}  // namespace qz::setup
