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

// The newest record of a committed installation that an interrupted write left under its draft name.
std::optional<InstallJournal> find_draft(const platform::Path& state_dir, const InstallJournal* unfinished) {
    std::optional<InstallJournal> newest;
    const auto folder = platform::hold_folder(state_dir);
    const auto names = folder ? platform::names_in(*folder) : std::unexpected(folder.error());
    for (const auto& name : names.value_or(std::vector<std::string>())) {
        if (!name.starts_with(".qz-state-") || !name.ends_with(".tmp")) continue;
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

}  // namespace qz::records
