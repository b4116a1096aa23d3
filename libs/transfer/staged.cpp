/*
 * Keeps an incoming file or folder unfinished in its target folder until it gets its real name,
 * and works out whose rights file work runs with. create() makes the entry, a file without a name
 * if possible, otherwise under a random .qz- name; publish() flushes it and then tries names until
 * one is free. A set folder_ marks the entry as unfinished: publish() and keep() empty it, and
 * otherwise the destructor deletes by it.
 */
#include "transfer/staged.h"

#include <fmt/format.h>

#include "platform/errors.h"
#include "platform/identity.h"
#include "platform/random.h"
#include "platform/sessions.h"
#include "proto/disk.h"
#include "transfer/archive.h"

namespace qz::transfer {

constexpr int most_numbers = 999;  // behind a name that others have

// An empty optional is a success: run() then calls the work directly, as this process. of_user
// goes before of_person_here when both are set.
Result<std::optional<platform::User>> FileRights::user() const {
    if (of_user == platform::own_user()) return std::nullopt;
    if (of_user) {
        auto user = platform::find_user(*of_user);
        if (!user) return fail(user.error());
        return std::move(*user);
    }
    if (!of_person_here) return std::nullopt;
    const auto session = platform::console_session();
    if (!session) return fail(proto::disk::nobody_logged_on);
    if (!session->user) return fail(proto::disk::person_unknown);
    // Has to come before the check for an administrator: a process without those rights can still
    // serve the person at the screen when that is its own user.
    if (session->user == platform::own_user()) return std::nullopt;
    if (!platform::is_administrator()) return fail(proto::disk::nobody_logged_on);  // it can't act as others
    auto person = platform::find_user(*session->user);
    if (!person) return fail("маркер не скопирован");
    return std::move(*person);
}

void Staged::keep() {
    if (is_nameless_) (void)platform::name_file(handle_, folder_, name_);
    folder_ = {};
}

Result<Staged> Staged::create(const Path& path, bool is_folder) {
    Staged staged;
    auto folder = platform::make_folders(path);
    if (!folder) return fail(folder.error());
    const auto random = platform::random_bytes<16>();
    if (!random) return fail(random.error());
    staged.name_ = fmt::format(".qz-{}.{}", to_hex(*random), is_folder ? "folder" : "part");
    auto made = is_folder ? platform::create_plain_folder(*folder, staged.name_) : platform::create_plain_file(*folder);
    staged.is_nameless_ = !is_folder && made;
    // A file that can't be made without a name gets a second try under the random one;
    // is_nameless_ is false then, and publish() renames it instead of naming it.
    if (!made && !is_folder) made = platform::create_plain_file(*folder, staged.name_);
    if (!made) return fail(made.error());
    staged.path_ = path;
    // Set only once the entry exists: on the earlier returns the destructor finds no folder_ and
    // removes nothing.
    staged.folder_ = std::move(*folder);
    staged.handle_ = std::move(*made);
    staged.is_folder_ = is_folder;
    return staged;
}

Result<Staged> Staged::file(const Path& folder) { return create(folder, false); }
Result<Staged> Staged::folder(const Path& folder) { return create(folder, true); }

Staged::~Staged() {
    if (folder_) (void)platform::remove_tree(folder_, name_);
}

Result<Path> Staged::publish(const std::string& name, const Stop& stop) {
    const Path wanted = is_folder_ ? Path(name) : Path(proto::file_name(name));
    if (is_folder_ && (!folder_relative_path(name) || name.contains('/'))) return fail("имя корневой папки не принято");
    // Flushed before it is named, so that a crash can't leave the final name on content that never
    // reached the disk.
    if (auto flushed = is_folder_ ? platform::flush_all(handle_) : platform::flush(handle_); !flushed)
        return fail(flushed.error());
    if (stop.requested()) return fail("передача отменена");  // flushing may take long

    // Of photos.old nothing counts as an extension when it is a folder.
    const std::string stem = is_folder_ ? name : wanted.stem().string();
    const std::string extension = is_folder_ ? "" : wanted.extension().string();
    // Tries report.pdf, then report-2.pdf to report-999.pdf, then once a random mark. Each try
    // takes the name outright and goes on only when it exists, since a name looked up beforehand
    // could be taken in between.
    for (int number = 1; number <= most_numbers + 1; ++number) {
        // Whoever has used up the numbers keeps nobody else's file away.
        const auto mark = number <= most_numbers ? std::to_string(number)
                                                 : to_hex(platform::random_bytes<4>().value_or(ByteArray<4>()));
        const std::string free = number == 1 ? wanted.string() : fmt::format("{}-{}{}", stem, mark, extension);
        const auto renamed = is_nameless_ ? platform::name_file(handle_, folder_, free)
                                          : platform::rename_in(folder_, name_, free, false);
        if (renamed) {
            folder_ = {};
            return path_ / free;
        }
        if (renamed.error().code == platform::exists) continue;
        return is_folder_ ? fail("папка не опубликована: " + renamed.error().text) : fail(renamed.error());
    }
    return fail(is_folder_ ? "свободного имени папки не нашлось" : "свободного имени для файла не нашлось");
}

}  // namespace qz::transfer
