/*
 * Replaces a state file in one step. `write` opens the folder of the path, and `publish` then
 * works by name within that handle. What is no plain file is moved out of the way, a draft with a
 * random name is written and flushed, and a rename puts it in the place of the old file. A failure
 * before the rename leaves an old plain file as it was.
 */
#include "records/state_files.h"

#include <fmt/format.h>

#include <algorithm>

#include "diag/log.h"
#include "platform/errors.h"
#include "platform/random.h"
#include "records/protection.h"
#include "records/trusted_files.h"

namespace qz::secure_state {
namespace {

// Names the step that failed: in the log for a failure of the operating system, which callers get as it is, else in
// the text.
std::unexpected<Error> failed(std::string_view step, const Error& error) {
    if (!error.code) return fail(fmt::format("{}: {}", step, error.text));
    diag("secure_state {}: {}", step, error.text);
    return std::unexpected(error);
}

// What can't be replaced by a file, somebody else has left there.
Result<> make_room(const platform::Handle& folder, const std::string& name) {
    const auto found = platform::info_of(folder, name);
    // Nothing there is the ordinary first write. A plain file stays until the rename replaces it,
    // so that readers find the name at every moment.
    if (!found) return found.error().code == platform::missing ? Result<>() : std::unexpected(found.error());
    if (found->kind == platform::FileKind::file) return {};
    diag("{}: не файл, переносится в сторону", name);
    return setup::acl::quarantine_untrusted(folder, name);
}

}  // namespace

Result<> write(const platform::Path& file, ByteView content) {
    if (file.empty()) return fail("cannot make an empty path absolute");
    const auto whole = std::filesystem::absolute(file);
    if (!whole.has_filename()) return fail("нет имени состояния");
    const auto folder = platform::hold_folder(whole.parent_path());
    if (!folder && folder.error().code == platform::redirected)
        return fail("lease предков: reparse в пути состояния запрещён");
    if (!folder) return failed("lease предков", folder.error());
    return publish(*folder, whole.filename(), content);
}

Result<> publish(const platform::Handle& folder, const std::string& name, ByteView content, Kind kind) {
    if (name.empty() || name == "." || name == ".." || name.find_first_of("/\\") != name.npos)
        return fail("имя публикации обязано быть точным leaf");
    if (auto free = make_room(folder, name); !free) return failed("цель", free.error());

    const auto id = platform::random_bytes<16>();
    if (!id) return failed("temp создание", id.error());
    // The draft lies beside its target because a rename replaces in one step only within one file
    // system. A process killed before the rename leaves its draft behind.
    const auto draft = fmt::format(".qz-{}-{}.tmp", kind == Kind::state_file ? "state" : "launch", to_hex(*id));
    // The target's name decides the access, and it is set at creation: a draft is at no time open
    // to more readers than the finished file.
    const auto file = platform::create_file(
        folder, draft, setup::acl::file_access(std::ranges::find(readable_files, name) != readable_files.end()));
    if (!file) return failed("temp создание", file.error());

    std::string_view step = "temp запись";
    auto done = platform::write_file(*file, content);
    // Without the flush before the rename, a power cut could leave the name with content that had
    // not reached the disk.
    if (done) step = "temp flush", done = platform::flush(*file);
    if (done) step = "замена", done = platform::rename_in(folder, draft, name, true);
    if (done) return {};
    // `done` keeps the error of the step that failed; the result of this removal is ignored.
    platform::remove_in(folder, draft);
    return failed(step, done.error());
}

}  // namespace qz::secure_state
