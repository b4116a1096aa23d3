#include "platform/shared_memory.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>

#include "platform/errors.h"
#include "platform/linux/lock_file.h"
#include "platform/locks.h"

namespace qz::platform {
namespace {

constexpr auto folder = "/dev/shm";
constexpr std::string_view prefix = "qz-";
constexpr int most_looked_at = 1000;  // any user may have put any number there

std::string file_of(std::string_view name) { return folder + ("/" + std::string(prefix)) + file_name_of(name); }

// A file that any user may have put there: only a plain one is opened, and without waiting for anybody.
Handle open_plain(const char* path, struct stat& found) {
    Handle file(open(path, O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
    if (!file || (fstat(file.get(), &found) == 0 && S_ISREG(found.st_mode))) return file;
    errno = ENOENT;
    return {};
}

// Gives one more user the right to read. As the owner of the file he could also shorten it under our feet.
Result<> let_read(int file, std::uint32_t reader) {
    enum : std::uint16_t { owner = 1, user = 2, group = 4, mask = 0x10, others = 0x20 };
    struct Entry {
        std::uint16_t who, rights;
        std::uint32_t id = ~0u;
    };
    struct {
        std::uint32_t version = 2;
        Entry entries[5];
    } const list{.entries = {{owner, 6}, {user, 4, reader}, {group, 0}, {mask, 4}, {others, 0}}};
    if (fsetxattr(file, "system.posix_acl_access", &list, sizeof list, 0) != 0) return os_failure("shared memory");
    return {};
}

// A process that was killed leaves its memory behind, no longer locked.
void remove_left_behind() {
    std::error_code error;
    int looked_at = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
        if (++looked_at > most_looked_at) break;
        if (!entry.path().filename().string().starts_with(prefix)) continue;
        struct stat found;
        const auto file = open_plain(entry.path().c_str(), found);
        // A new one may not be locked yet.
        if (file && found.st_ctim.tv_sec + 60 < time(nullptr) && lock_open(file.get())) unlink(entry.path().c_str());
    }
}

}  // namespace

Result<SharedMemory> SharedMemory::create(std::string_view name, std::size_t size,
                                          std::optional<std::uint32_t> reader) {
    remove_left_behind();
    SharedMemory memory;
    auto path = file_of(name);
    memory.lock_ = Handle(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    const int file = memory.lock_.get();
    if (file < 0) return os_failure("shared memory");
    memory.file_ = std::move(path);
    if (auto locked = lock_open(file); !locked) return fail(locked.error());
    if (ftruncate(file, off_t(size))) return os_failure("shared memory");
    if (reader && reader != geteuid())
        if (auto allowed = let_read(file, *reader); !allowed) return fail(allowed.error());
    return memory.map(file, size, PROT_READ | PROT_WRITE);
}

bool SharedMemory::reserve(std::size_t offset, std::size_t size) {
    return lock_ && !posix_fallocate(lock_.get(), off_t(offset), off_t(size));
}

Result<SharedMemory> SharedMemory::open(std::string_view name, std::size_t size) {
    struct stat found;
    const auto file = open_plain(file_of(name).c_str(), found);
    if (!file) return os_failure("shared memory");
    if (std::size_t(found.st_size) < size) return os_failure("shared memory", ENOENT);
    return SharedMemory().map(file.get(), size, PROT_READ);
}

Result<SharedMemory> SharedMemory::map(int file, std::size_t size, int rights) {
    void* start = mmap(nullptr, size, rights, MAP_SHARED, file, 0);
    if (start == MAP_FAILED) return os_failure("shared memory");
    bytes_ = {static_cast<std::uint8_t*>(start), size};
    return std::move(*this);
}

SharedMemory& SharedMemory::operator=(SharedMemory&& other) noexcept {
    std::swap(bytes_, other.bytes_);
    std::swap(file_, other.file_);
    std::swap(lock_, other.lock_);
    return *this;
}

SharedMemory::~SharedMemory() {
    if (!bytes_.empty()) munmap(bytes_.data(), bytes_.size());
    if (lock_) unlink(file_.c_str());
}

}  // namespace qz::platform
