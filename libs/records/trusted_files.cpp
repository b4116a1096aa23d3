/*
 * Decides whether a file or folder may be acted on, by its path, its owner and the rights of
 * others. The readers go through acl::retain_policy, which opens the folder, looks up the name in
 * it, opens the file and checks the open handle before it reads. A refusal carries `strangers` or
 * `open_to_strangers` as its code where moving the file aside is a possible answer. Callers choose
 * by that code, so it has to survive every step on the way up. Moving aside is a rename in the
 * same folder, and deletes nothing.
 */
#include "records/trusted_files.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "platform/errors.h"
#include "platform/random.h"
#include "records/fault.h"

namespace qz::setup {
namespace {

namespace fs = std::filesystem;
using platform::FileKind;

// Why a service file is moved aside: a stranger laid it there, or it is ours and a stranger may have changed it.
constexpr int strangers = 21001, open_to_strangers = 21002;

// Success gives nothing, so the caller goes on as if the file had never been there; a failed move
// is a failure of the read.
Result<std::optional<Bytes>> move_aside(const Path& file) {
    if (auto moved = acl::quarantine_untrusted(file); !moved) return fail(moved.error());
    return std::nullopt;
}

// System calls end a path at a zero byte, so the text checked and the path opened could differ. A
// relative path would depend on the current folder, and "/a/../b" names a place that its parts do
// not show.
Result<> check_path(const Path& path) {
    if (path.native().find('\0') != std::string::npos) return fault("ArtifactOpen", {"нуль в пути"});
    if (!path.is_absolute()) return fault("ArtifactChain", {"для защиты нужен абсолютный путь"});
    if (std::ranges::any_of(path, [](const Path& part) { return part == "." || part == ".."; }))
        return fault("ArtifactChain", {"относительные компоненты запрещены"});
    return {};
}

// Unreadable access counts as open to others. This process's own user may create here.
bool only_trusted_create_in(const Handle& folder) {
    const auto access = platform::read_access(folder);
    return access && acl::validate_trusted(*access, true, acl::any_write);
}

// The first component of the path that is no folder.
Path culprit(const Path& path) {
    // symlink_status does not follow links, so a link ends the walk: with "/a/b/c" and a link at b
    // the result is "/a/b". If every part is a folder, the whole path comes back. The result only
    // serves the message; the refusal has been decided by then.
    Path so_far;
    std::error_code ignored;
    for (const auto& part : path)
        if (!fs::is_directory(fs::symlink_status(so_far /= part, ignored))) break;
    return so_far;
}

}  // namespace

Result<std::optional<Bytes>> read_trusted_service_file(const Path& file, std::uint64_t limit) {
    auto retained = acl::retain_policy(file, limit);
    if (!retained) return fail(retained.error());
    if (!*retained) return std::nullopt;
    return std::move((*retained)->content);
}

Result<std::optional<std::string>> read_trusted_text(const Path& file) {
    auto content = read_trusted_service_file(file, 65536);
    // Only a stranger's file, or something that is no plain file, makes way here. One of ours that
    // others could write to stays in place and fails, so that settings::read answers with the
    // `refused` value and not the usual one.
    if (!content && content.error().code == strangers) content = move_aside(file);
    if (!content) return fail(content.error());
    if (!*content) return std::nullopt;
    if (!is_utf8(as_text(**content))) return fail(file.filename().string() + ": политика не UTF-8");
    return std::string(as_text(**content));
}

Result<std::optional<Bytes>> read_service_file_or_quarantine(const Path& file, std::uint64_t limit) {
    auto content = read_trusted_service_file(file, limit);
    // A file that is too large, can't be read or has a second name carries neither code: it stays
    // where it is, and the failure is returned.
    const int reason = content ? 0 : content.error().code;
    return reason == strangers || reason == open_to_strangers ? move_aside(file) : content;
}

Result<std::optional<Bytes>> read_install_artifact(const Path& file) {
    // 128 << 20 is 134,217,728 bytes, or 128 MiB.
    return read_trusted_service_file(file, 128 << 20);
}

Path install_dir() { return platform::program_files() / "Q-Zandrel"; }

// Stricter than the readers: this process's own user does not count as an accepted owner or
// writer. The returned handle is the very folder whose access was checked.
Result<Handle> hold_install_directory(const Path& folder) {
    auto held = acl::lock_chain(folder);
    if (!held) return held;
    const auto access = platform::read_access(*held);
    if (!access) return fail(fmt::format("дескриптор не получен: {}", access.error().code));
    if (auto trusted = acl::validate_trusted(*access, false, acl::any_write); !trusted)
        return fail(fmt::format("небезопасный каталог установки {}: {}", folder.native(), trusted.error().text));
    return held;
}

namespace acl {

Result<Handle> lock_chain(const Path& folder) {
    if (auto checked = check_path(folder); !checked) return fail(checked.error());
    auto held = platform::hold_folder(folder);
    if (held) return held;
    const auto where = culprit(folder).native();
    // This refusal has no code, while the one below passes on that of the system. retain_policy
    // takes `missing` for "no such file", and a link in the path must not look like that.
    if (held.error().code == platform::redirected)
        return fault("ArtifactInfo", {"перенаправление запрещено: " + where});
    return fault("ArtifactOpen", {where + ": " + held.error().text, held.error().code});
}

// Looks at the name first, then judges the opened file by its handle, since the name could be
// given to another file between the two calls. A missing folder and a missing file both give
// nothing.
Result<std::optional<RetainedFile>> retain_policy(const Path& path, std::optional<std::uint64_t> limit) {
    const auto folder = lock_chain(path.parent_path());
    if (!folder && folder.error().code == platform::missing) return std::nullopt;
    if (!folder) return fail(folder.error());

    const auto found = platform::info_of(*folder, path.filename());
    if (!found && found.error().code == platform::missing) return std::nullopt;
    if (!found) return fault("ArtifactMetadata", found.error());
    // A link or a folder under this name gets the code of a stranger's file, so both quarantining
    // readers move it aside.
    if (found->kind != FileKind::file) return fault("ArtifactMetadata", {"ожидался служебный файл", strangers});

    auto file = platform::open_file(*folder, path.filename());
    if (!file) return fault("ArtifactOpen", {path.native() + ": " + file.error().text, file.error().code});
    // Whose it is comes first: a stranger's is moved aside however many names it has.
    const auto access = platform::read_access(*file);
    if (!access) return fault("ArtifactDescriptor", access.error());
    if (auto trusted = validate_trusted(*access, true, any_write); !trusted)
        return fault("ArtifactProvenance", trusted.error());
    // The count of names is taken from the handle. With two names, a file in a folder where only
    // accepted accounts create passes; in one open to others it fails, because there this name may
    // be a link that a stranger made to a file of ours.
    const auto opened = platform::info_of(*file);
    if (!opened) return fault("ArtifactInfo", opened.error());
    // A second name elsewhere changes nothing, as long as this one can't be a stranger's.
    if (opened->kind != FileKind::file || (opened->names != 1 && !only_trusted_create_in(*folder)))
        return fault("ArtifactInfo", {"нужен обычный файл без hardlink/reparse"});

    RetainedFile retained{std::move(*file), {}};
    if (!limit) return retained;
    // One byte more than allowed tells a full file from one that is too long: with a limit of 100,
    // 100 bytes pass, and 101 read bytes mean failure.
    auto content = platform::read_file(retained.file, *limit + 1);
    if (!content) return fault("ArtifactRead", content.error());
    if (content->size() > *limit) return fault("ArtifactRead", {"превышен лимит образа"});
    retained.content = std::move(*content);
    return retained;
}

Result<> quarantine_untrusted(const Path& file) {
    const auto folder = lock_chain(file.parent_path());
    return folder ? quarantine_untrusted(*folder, file.filename()) : fail(folder.error());
}

// Works on the name itself, so a link is renamed and not what it points to. Eight random bytes
// give 16 hex digits, and the final `false` forbids replacing an existing file.
Result<> quarantine_untrusted(const Handle& folder, const std::string& name) {
    if (name.empty()) return fail("нет имени файла для quarantine");
    const auto suffix = platform::random_bytes<8>();
    if (!suffix) return fail(suffix.error());
    const auto moved = platform::rename_in(folder, name, name + ".untrusted-" + to_hex(*suffix), false);
    if (!moved)
        return fail(fmt::format("{}: недоверенный файл не перемещён в quarantine: {}", name, moved.error().text),
                    moved.error().code);
    return {};
}

// The owner comes first, because an owner can change the rights whatever the grants say. An empty
// list of grants passes.
Result<> validate_trusted(const platform::Access& access, bool trust_own_user, std::uint32_t reserved_rights) {
    const auto is_trusted = [&](const platform::Sid& who) {
        return who == platform::local_system || who == platform::administrators ||
               (trust_own_user && who == platform::own_sid());
    };
    if (!is_trusted(access.owner)) return fail("владелец не SYSTEM/Administrators/текущий console SID", strangers);
    for (const auto& grant : access.grants) {
        // A grant of everything in its generic form need not contain the single bits of
        // `reserved_rights`, so it is widened before the comparison.
        const auto rights =
            grant.rights & platform::everything_generic ? std::uint32_t(platform::everything) : grant.rights;
        // A grant marked `below_only` applies to what is created inside and not to this object.
        // Otherwise one shared bit is enough: 0x2 meets any_write (0xd0156) but not any_takeover
        // (0xd0040).
        if (!(grant.flags & platform::Grant::below_only) && rights & reserved_rights && !is_trusted(grant.who))
            return fail("посторонний SID имеет запись/удаление/смену ACL", open_to_strangers);
    }
    return {};
}

}  // namespace acl
}  // namespace qz::setup
