#include "records/install_journal.h"

#include "records/json.h"

namespace qz::records {
namespace {

using Phase = InstallJournal::Phase;

const RecordFile journal_file{install_journal_name, "журнал транзакции", "v1", 16384};

Result<> check(const InstallJournal& journal) {
    if (journal.version != 1) return fail("неподдерживаемая версия журнала транзакции");
    if (journal.nonce == ByteArray<16>()) return fail("нулевой nonce журнала транзакции");
    return {};
}

// What interrupted writes have left in the folder.
std::vector<std::string> drafts_in(const platform::Path& state_dir) {
    const auto folder = platform::hold_folder(state_dir);
    auto names = folder ? platform::names_in(*folder).value_or(std::vector<std::string>()) : std::vector<std::string>();
    std::erase_if(names, [](const auto& name) { return !name.starts_with(".qz-state-") || !name.ends_with(".tmp"); });
    return names;
}

// The newest record of a committed installation that was never put in place.
std::optional<InstallJournal> find_draft(const platform::Path& state_dir, const InstallJournal* unfinished) {
    std::optional<InstallJournal> newest;
    for (const auto& name : drafts_in(state_dir)) {
        auto draft = journal_file;
        draft.name = name;
        const auto found = read_record<InstallJournal>(state_dir, draft);
        if (!found || !*found || !check(**found) || (*found)->phase != Phase::Committed || !(*found)->committed)
            continue;
        if (unfinished && (*found)->nonce != unfinished->nonce) continue;
        if (!newest || (*found)->created > newest->created) newest = **found;
    }
    return newest;
}

}  // namespace

Result<std::optional<InstallJournal>> read_install_journal(const platform::Path& state_dir) {
    auto journal = read_record<InstallJournal>(state_dir, journal_file);
    if (!journal) return journal;
    if (*journal)
        if (auto fit = check(**journal); !fit) return fail(fit.error());
    if (!*journal || !(*journal)->is_final())
        if (auto draft = find_draft(state_dir, *journal ? &**journal : nullptr)) return draft;
    return journal;
}

Result<> write_install_journal(const platform::Path& state_dir, const InstallJournal& journal) {
    return write_record(state_dir, journal_file, journal);
}

Result<> delete_install_journal(const platform::Path& state_dir) {
    auto names = drafts_in(state_dir);
    names.push_back(journal_file.name);
    std::error_code error;
    for (const auto& name : names)
        if (std::filesystem::remove(state_dir / name, error); error)
            return fail(fmt::format("{}: {}", (state_dir / name).native(), error.message()));
    return {};
}

}  // namespace qz::records
