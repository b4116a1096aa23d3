#include "records/protection.h"

#include <fmt/format.h>

#include "platform/errors.h"
#include "records/trusted_files.h"

namespace qz::setup::acl {
namespace {

Access access_of(std::string_view grants) {
    return *platform::parse_access(fmt::format("O:{}D:P{}", platform::own_sid(), grants));
}

// Opens a folder, or a file that has no other name: that one could be anybody's.
Result<Handle> open_single(const Path& path) {
    const auto folder = lock_chain(path.parent_path());
    if (!folder) return fail(folder.error());
    auto object = platform::open_file(*folder, path.filename());
    if (!object) return fail(fmt::format("{}: {}", path.native(), object.error().text), object.error().code);
    const auto found = platform::info_of(*object);
    if (found && found->kind != platform::FileKind::folder && found->names != 1)
        return fail("жёсткие ссылки запрещены: " + path.native());
    return object;
}

Result<> put_on(const Handle& object, const Access& access, const Path& path) {
    if (auto set = platform::write_access(object, access); !set)
        return fail(fmt::format("{}: ACL/владелец не назначены: {}", path.native(), set.error().code),
                    set.error().code);
    if (platform::read_access(object) != access)
        return fail(fmt::format("{}: проверка точного ACL/владельца не пройдена", path.native()));
    return {};
}

}  // namespace

Access folder_access(FolderUse use) {
    switch (use) {
        case FolderUse::closed:
            return access_of("(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)");
        case FolderUse::state:
        case FolderUse::readable:
            return access_of("(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICIIO;FA;;;CO)(A;OICI;0x1200a9;;;BU)");
        case FolderUse::shared:
            return access_of("(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICIIO;FA;;;CO)(A;;0x1200af;;;BU)");
    }
    std::unreachable();
}

Access file_access(bool users_read) {
    auto access = platform::private_file();
    if (users_read) access.grants.push_back({0, platform::read_and_execute, platform::Sid(platform::all_users)});
    return access;
}

Result<Handle> ensure_dir(const Path& folder) {
    auto held = lock_chain(folder);
    if (held || held.error().code != platform::missing) return held;
    held = platform::make_folders(folder);
    if (!held) return fail(fmt::format("{}: {}", folder.native(), held.error().text), held.error().code);
    return held;
}

Result<> secure(const Path& path, const Access& access) {
    const auto object = open_single(path);
    return object ? put_on(*object, access, path) : std::unexpected(object.error());
}

Result<> file(const Path& path, bool users_read) {
    const auto object = open_single(path);
    if (!object) return fail(object.error());
    const auto found = platform::info_of(*object);
    if (!found || found->kind != platform::FileKind::file) return fail("ожидался обычный файл: " + path.native());
    return put_on(*object, file_access(users_read), path);
}

}  // namespace qz::setup::acl
