/*
 * Carries the list of deletions over an interrupted removal: opening resumes an unfinished receipt
 * or starts an empty one, and writing passes the whole receipt on to write_record.
 */
#include "records/removal_receipt.h"

#include "diag/log.h"
#include "records/json.h"
#include "records/trusted_files.h"

namespace qz::records {
namespace {

const RecordFile receipt_file{"uninstall-removal.v1.json", "uninstall receipt", "v1", 8192};

}  // namespace

RemovalReceipt open_removal_receipt(const platform::Path& state_dir, const ByteArray<16>& nonce) {
    auto found = read_record<RemovalReceipt>(state_dir, receipt_file);
    if (found && *found && ((*found)->version != 1 || (*found)->nonce == ByteArray<16>()))
        found = json::malformed(receipt_file);
    if (!found) {
        diag("{}; начинается новый", found.error().text);
        if (auto moved = setup::acl::quarantine_untrusted(state_dir / receipt_file.name); !moved)
            diag("{}", moved.error().text);
    }
    // A resumed receipt keeps the nonce it was begun with, which may differ from `nonce`, so
    // callers go on with the returned one. A missing, refused or finished receipt gives an empty
    // one, even when the move above failed.
    if (!found || !*found || (*found)->finished) return RemovalReceipt{.nonce = nonce};
    return std::move(**found);
}

Result<> write_removal_receipt(const platform::Path& state_dir, const RemovalReceipt& receipt) {
    return write_record(state_dir, receipt_file, receipt);
}

}  // namespace qz::records
