// Files that the service acts on although others can reach the folders they lie in. One is read only when its path
// leads there without a link, and nobody but trusted accounts owns it or may write to it. Where others may create
// files, it must also have a single name.
#pragma once
#include <cstdint>
#include <optional>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/access.h"
#include "platform/files.h"

namespace qz::setup {

using platform::Handle;
using platform::Path;

// Each reader gives nothing when there is no such file, and fails above `limit` bytes.
Result<std::optional<Bytes>> read_trusted_service_file(const Path& file, std::uint64_t limit);
// A short text; also fails when it is not UTF-8. Where others may create files, one that a stranger laid there is moved
// aside and counts as missing; one of ours that strangers could write to is refused.
Result<std::optional<std::string>> read_trusted_text(const Path& file);
// Whatever is not to be trusted is moved aside and counts as missing.
Result<std::optional<Bytes>> read_service_file_or_quarantine(const Path& file, std::uint64_t limit);
// A program, or the install lock, in the install folder.
Result<std::optional<Bytes>> read_install_artifact(const Path& file);

// Where the service and the desktop programs are installed.
Path install_dir();
// Holds it open; fails when others could replace what lies in it.
Result<Handle> hold_install_directory(const Path& folder);

namespace acl {

// Opens a folder whose absolute path holds no link; later steps work in it through the handle.
Result<Handle> lock_chain(const Path& folder);

// A file that passed every check, held open.
struct RetainedFile {
    Handle file;
    Bytes content;
};
// Nothing when there is no such file; without a limit the content is not read.
Result<std::optional<RetainedFile>> retain_policy(const Path& file, std::optional<std::uint64_t> limit);

// Renames the file to "<name>.untrusted-<random>" where it lies.
Result<> quarantine_untrusted(const Path& file);
Result<> quarantine_untrusted(const Handle& folder, const std::string& name);

// Rights that only trusted accounts may hold: on a file or folder; and on the folder that the state folder lies in,
// where others may create things of their own.
inline constexpr std::uint32_t any_write = 0xd0156, any_takeover = 0xd0040;
// The system account and the administrators are trusted, and this process's own user where asked for.
Result<> validate_trusted(const platform::Access& access, bool trust_own_user, std::uint32_t reserved_rights);

}  // namespace acl
}  // namespace qz::setup
