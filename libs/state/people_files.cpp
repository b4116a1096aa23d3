#include "state/people_files.h"

#include <algorithm>

#include "diag/log.h"
#include "platform/access.h"
#include "platform/as_user.h"
#include "records/protection.h"

namespace qz::host_steps {
namespace {

using platform::Access;
using platform::Handle;
using setup::acl::FolderUse;

struct Entry {
    const std::string& name;
    const Handle& handle;
    bool is_folder;
    Access access;
};

void put_on(const Entry& entry, const Access& access) {
    if (const auto put = platform::write_access(entry.handle, access); !put)
        diag("права на {} остаются прежними: {}", entry.name, put.error().text);
}

// Folders, and files without a second name: such a one could be anybody's.
void for_each_entry(const Handle& folder, const auto& action) {
    const auto names = platform::names_in(folder);
    for (const auto& name : names.value_or(std::vector<std::string>())) {
        const auto handle = platform::open_file(folder, name);
        const auto found = handle ? platform::info_of(*handle) : std::unexpected(handle.error());
        const bool is_folder = found && found->kind == platform::FileKind::folder;
        if (!is_folder && !(found && found->kind == platform::FileKind::file && found->names == 1)) continue;
        if (auto access = platform::read_access(*handle)) action(Entry{name, *handle, is_folder, std::move(*access)});
    }
}

bool is_for_all(const Entry& entry) {
    return entry.access.owner == platform::own_sid() &&
           std::ranges::find(entry.access.grants, platform::all_users, &platform::Grant::who) !=
               entry.access.grants.end();
}

void give(const Handle& folder, const platform::Sid& person) {
    for_each_entry(folder, [&](Entry entry) {
        if (!is_for_all(entry)) return;
        if (entry.is_folder) give(entry.handle, person);
        entry.access.owner = person;
        put_on(entry, entry.access);
    });
}

// Nobody can tell any more whose it is, unless there is one person only.
void close_chats(const platform::Path& state_dir, const std::optional<platform::User>& person) {
    auto closed = setup::acl::file_access(false);
    if (person) closed.owner = platform::sid_of_user(person->id);
    const auto sessions = platform::hold_folder(state_dir / "sessions");
    if (!sessions) return;
    for_each_entry(*sessions, [&](const Entry& entry) {
        if (!entry.is_folder && entry.name.ends_with(chat_suffix) && is_for_all(entry)) put_on(entry, closed);
    });
}

}  // namespace

void close_to_others(const platform::Path& state_dir) {
    close_chats(state_dir, platform::only_person());
    const auto incoming = platform::hold_folder(state_dir / "incoming");
    if (!incoming) return;
    for_each_entry(*incoming, [](Entry entry) {
        const bool is_machines = entry.access.owner == platform::own_sid();
        entry.access.grants =
            entry.is_folder ? setup::acl::folder_access(is_machines ? FolderUse::readable : FolderUse::closed).grants
                            : setup::acl::file_access(is_machines).grants;
        put_on(entry, entry.access);
    });
}

void give_to_only_person(const platform::Path& state_dir) {
    const auto person = platform::only_person();
    if (!person) return;
    close_chats(state_dir, person);
    if (const auto incoming = platform::hold_folder(state_dir / "incoming"))
        give(*incoming, platform::sid_of_user(person->id));
}

}  // namespace qz::host_steps
