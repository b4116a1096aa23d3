#include "platform/locks.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <thread>

#include "platform/errors.h"
#include "platform/linux/lock_file.h"
#include "platform/sessions.h"

namespace qz::platform {
namespace {

Result<Handle> open_private_file(const Path& path) {
    Handle file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file) return os_failure(path.string());
    return file;
}

}  // namespace

Result<> lock_open(int handle, Clock::duration limit) {
    // Real time: a test's clock doesn't move while this waits.
    const auto end = std::chrono::steady_clock::now() + limit;
    while (flock(handle, LOCK_EX | LOCK_NB) != 0) {
        if (errno == EINTR) continue;
        if (errno != EWOULDBLOCK || std::chrono::steady_clock::now() >= end) return os_failure("flock");
        std::this_thread::sleep_for(1ms);
    }
    return {};
}

Result<Handle> lock_private_file(const Path& path, Clock::duration limit) {
    auto file = open_private_file(path);
    if (file)
        if (auto locked = lock_open(file->get(), limit); !locked) return fail(locked.error());
    return file;
}

Result<Handle> lock_file(const Path& path) {
    for (;;) {
        auto file = lock_private_file(path);
        if (!file) return fail(file.error().text, file.error().code == in_use ? already_there : file.error().code);
        // Its last holder may have removed it in between.
        struct stat held, there;
        if (fstat(file->get(), &held) == 0 && stat(path.c_str(), &there) == 0 && held.st_ino == there.st_ino)
            return file;
    }
}

std::string file_name_of(std::string_view name) {
    std::string file(name);
    for (char& c : file)
        if (c == '/' || c == '\\' || c == '\0') c = '_';
    return file;
}

Result<Handle> take_name(std::string_view name) {
    const auto folder = run_folder() / "names";
    std::error_code error;
    create_directories(folder, error);
    const auto path = folder / file_name_of(name);
    auto file = open_private_file(path);
    if (!file) return file;
    // Each session has a byte there: files of their own would pile up with every logon.
    struct flock byte{.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = own_session(), .l_len = 1, .l_pid = 0};
    if (fcntl(file->get(), F_OFD_SETLK, &byte) == 0) return file;
    auto failure = os_failure(path.string());
    if (failure.error().code == in_use) failure.error().code = already_there;
    return failure;
}

}  // namespace qz::platform
