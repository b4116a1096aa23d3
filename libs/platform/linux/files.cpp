#include "platform/files.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <linux/openat2.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <memory>

#include "platform/access.h"
#include "platform/errors.h"

namespace qz::platform {
namespace {

Result<> outcome(int status) {
    if (status < 0) return os_failure();
    return {};
}

Result<Handle> open_at(int folder, const char* path, std::uint64_t flags, std::uint64_t mode = 0) {
    const open_how how{.flags = flags | O_CLOEXEC | O_NOCTTY, .mode = mode, .resolve = RESOLVE_NO_SYMLINKS};
    const auto number = syscall(SYS_openat2, folder, path, &how, sizeof how);
    if (number < 0) return os_failure();
    return Handle(int(number));
}

// The name for a system call; one that leads elsewhere becomes the empty name, which does not exist.
const char* entry(const std::string& name) {
    const bool leads_away = name == "." || name == ".." || name.find('/') != name.npos || name.find('\0') != name.npos;
    return leads_away ? "" : name.c_str();
}

FileInfo info_from(const struct stat& found) {
    const auto kind = S_ISREG(found.st_mode)   ? FileKind::file
                      : S_ISDIR(found.st_mode) ? FileKind::folder
                      : S_ISLNK(found.st_mode) ? FileKind::link
                                               : FileKind::other;
    const auto since_epoch =
        std::chrono::seconds(found.st_mtim.tv_sec) + std::chrono::nanoseconds(found.st_mtim.tv_nsec);
    return {.kind = kind,
            .size = std::uint64_t(found.st_size),
            .names = found.st_nlink,
            .modified = WallTime(std::chrono::duration_cast<WallTime::duration>(since_epoch)),
            .identity = {.volume = std::uint32_t(found.st_dev ^ found.st_dev >> 32),
                         .index_high = std::uint32_t(found.st_ino >> 32),
                         .index_low = std::uint32_t(found.st_ino)}};
}

// In a shared folder, like /tmp, a person's files are his own; others may read what the service leaves there.
Result<> open_like(const Handle& folder, const Handle& handle, mode_t rights) {
    struct stat found, created;
    if (fstat(folder.get(), &found) < 0 || fstat(handle.get(), &created) < 0) return os_failure();
    if (found.st_mode & S_ISVTX) rights &= created.st_uid == geteuid() ? 0755 : 0700;
    return outcome(fchmod(handle.get(), found.st_mode & rights));
}

}  // namespace

Handle::~Handle() {
    if (number_ >= 0) close(number_);
}

Result<Handle> hold_folder(const Path& path) {
    if (!path.is_absolute()) return os_failure({}, EINVAL);
    return open_at(AT_FDCWD, path.c_str(), O_RDONLY | O_DIRECTORY);
}

Result<Handle> make_folders(const Path& path) {
    auto held = hold_folder(path);
    if (held || held.error().code != missing || !path.has_relative_path()) return held;
    if (!path.has_filename()) return make_folders(path.parent_path());
    auto parent = make_folders(path.parent_path());
    if (!parent) return parent;
    if (mkdirat(parent->get(), entry(path.filename()), 0755) < 0 && errno != EEXIST) return os_failure();
    return open_folder(*parent, path.filename());
}

Result<Handle> open_folder(const Handle& folder, const std::string& name) {
    return open_at(folder.get(), entry(name), O_RDONLY | O_DIRECTORY);
}

Result<Handle> open_file(const Handle& folder, const std::string& name) {
    return open_at(folder.get(), entry(name), O_RDONLY | O_NONBLOCK);
}

Result<FileInfo> info_of(const Handle& handle) {
    struct stat found;
    if (fstat(handle.get(), &found) < 0) return os_failure();
    return info_from(found);
}

Result<FileInfo> info_of(const Handle& folder, const std::string& name) {
    struct stat found;
    if (fstatat(folder.get(), entry(name), &found, AT_SYMLINK_NOFOLLOW) < 0) return os_failure();
    return info_from(found);
}

Result<std::vector<std::string>> names_in(const Handle& folder) {
    auto again = open_at(folder.get(), ".", O_RDONLY | O_DIRECTORY);
    if (!again) return fail(again.error());
    const std::unique_ptr<DIR, int (*)(DIR*)> list(fdopendir(again->get()), closedir);
    if (!list) return os_failure();
    again->release();
    std::vector<std::string> names;
    for (errno = 0; const auto* next = readdir(list.get()); errno = 0)
        if (std::string name = next->d_name; name != "." && name != "..") names.push_back(std::move(name));
    if (errno) return os_failure();
    return names;
}

Result<Handle> create_file(const Handle& folder, const std::string& name, const Access& access) {
    auto file = open_at(folder.get(), entry(name), O_RDWR | O_CREAT | O_EXCL, 0600);
    if (!file) return file;
    if (auto set = write_access(*file, access); !set) {
        unlinkat(folder.get(), entry(name), 0);
        return fail(set.error());
    }
    return file;
}

Result<Handle> create_folder(const Handle& folder, const std::string& name, const Access& access) {
    if (mkdirat(folder.get(), entry(name), 0700) < 0) return os_failure();
    auto made = open_folder(folder, name);
    if (!made) return made;
    if (auto set = write_access(*made, access); !set) {
        unlinkat(folder.get(), entry(name), AT_REMOVEDIR);
        return fail(set.error());
    }
    return made;
}

Result<Handle> create_plain_file(const Handle& folder, const std::string& name) {
    auto file = open_at(folder.get(), entry(name), O_RDWR | O_CREAT | O_EXCL, 0600);
    if (!file) return file;
    if (auto set = open_like(folder, *file, 0666); !set) return fail(set.error());
    return file;
}

Result<Handle> create_plain_file(const Handle& folder) {
    auto file = create_nameless_file(folder);
    if (!file) return file;
    if (auto set = open_like(folder, *file, 0666); !set) return fail(set.error());
    return file;
}

Result<> name_file(const Handle& file, const Handle& folder, const std::string& name) {
    const auto path = fmt::format("/proc/self/fd/{}", file.get());
    if (linkat(AT_FDCWD, path.c_str(), folder.get(), entry(name), AT_SYMLINK_FOLLOW) < 0) return os_failure();
    return flush(folder);
}

Result<Handle> create_plain_folder(const Handle& folder, const std::string& name) {
    if (mkdirat(folder.get(), entry(name), 0700) < 0) return os_failure();
    auto made = open_folder(folder, name);
    if (!made) return made;
    if (auto set = open_like(folder, *made, 0777); !set) return fail(set.error());
    return made;
}

Result<Handle> create_nameless_file(const Handle& folder) {
    return open_at(folder.get(), ".", O_RDWR | O_TMPFILE, 0600);
}

Result<Handle> open_plain_file(const Path& path) {
    Handle file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC | O_NOCTTY));
    if (!file) return os_failure();
    return file;
}

Result<Bytes> read_file(const Handle& file, std::uint64_t limit, std::uint64_t from) {
    Bytes content;
    while (content.size() < limit) {
        const auto start = content.size();
        content.resize(start + std::min<std::uint64_t>(limit - start, 65536));
        const auto got = pread(file.get(), content.data() + start, content.size() - start, off_t(from + start));
        if (got < 0 && errno != EINTR) return os_failure();
        content.resize(start + std::max<ssize_t>(got, 0));
        if (got == 0) break;
    }
    return content;
}

Result<Bytes> read_plain_file(const Path& path, std::uint64_t limit) {
    const auto file = open_plain_file(path);
    if (!file) return fail(file.error());
    return read_file(*file, limit);
}

Result<> replace_plain_file(const Path& file, std::string_view content) {
    const auto draft = Path(file) += ".new";
    std::error_code error;
    create_directories(file.parent_path(), error);
    std::ofstream out(draft, std::ios::binary);
    out << content;
    out.close();
    if (!out) return fail(fmt::format("{}: не записывается", draft.native()));
    permissions(draft, std::filesystem::perms(0644), error);
    // Or a power cut leaves an empty file under the name of the old one.
    if (const auto written = open_plain_file(draft)) (void)flush(*written);
    if (!error) rename(draft, file, error);
    if (error) return fail(fmt::format("{}: {}", file.native(), reason_of(error.value())));
    return {};
}

Result<> write_file(const Handle& file, ByteView bytes) {
    while (!bytes.empty()) {
        const auto put = write(file.get(), bytes.data(), bytes.size());
        if (put < 0 && errno == EINTR) continue;
        if (put < 0) return os_failure();
        if (put == 0) return fail("failed to write whole buffer");
        bytes = bytes.subspan(put);
    }
    return {};
}

Result<> reserve(const Handle& file, std::uint64_t size) {
    // Some file systems can't; then a full disk shows later.
    if (fallocate(file.get(), FALLOC_FL_KEEP_SIZE, 0, off_t(size)) < 0 && errno != EOPNOTSUPP) return os_failure();
    return {};
}

Result<> make_runnable(const Handle& file) {
    struct stat found;
    if (fstat(file.get(), &found) < 0) return os_failure();
    return outcome(fchmod(file.get(), found.st_mode | (found.st_mode & 0444) >> 2));
}

Result<> append_to(const Handle& folder, const std::string& name, ByteView bytes) {
    const auto file = open_at(folder.get(), entry(name), O_WRONLY | O_APPEND | O_CREAT | O_NONBLOCK, 0644);
    if (!file) return fail(file.error());
    return write_file(*file, bytes);
}

Result<> flush(const Handle& handle) { return outcome(fsync(handle.get())); }
Result<> flush_all(const Handle& handle) { return outcome(syncfs(handle.get())); }

Result<> rename_in(const Handle& folder, const std::string& from, const std::string& to, bool replace) {
    const unsigned flags = replace ? 0 : RENAME_NOREPLACE;
    if (renameat2(folder.get(), entry(from), folder.get(), entry(to), flags) < 0) return os_failure();
    return flush(folder);
}

Result<> remove_in(const Handle& folder, const std::string& name) {
    const auto found = info_of(folder, name);
    if (!found) return fail(found.error());
    return outcome(unlinkat(folder.get(), entry(name), found->kind == FileKind::folder ? AT_REMOVEDIR : 0));
}

Result<> remove_tree(const Handle& folder, const std::string& name) {
    if (const auto inside = open_folder(folder, name)) {
        const auto names = names_in(*inside);
        if (!names) return fail(names.error());
        for (const auto& below : *names)
            if (auto done = remove_tree(*inside, below); !done) return done;
    }
    return remove_in(folder, name);
}

}  // namespace qz::platform
