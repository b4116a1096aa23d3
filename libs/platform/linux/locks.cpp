#include "platform/locks.h"

#include <errno.h>
#include <sys/file.h>

#include <thread>

#include "platform/errors.h"

namespace qz::platform {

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

}  // namespace qz::platform
