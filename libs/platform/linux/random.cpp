#include "platform/random.h"

#include <errno.h>
#include <sys/random.h>

#include "platform/errors.h"

namespace qz::platform {

Result<> fill_random(std::span<std::uint8_t> to) {
    while (!to.empty()) {
        auto got = getrandom(to.data(), to.size(), 0);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) return os_failure("getrandom");
        to = to.subspan(got);
    }
    return {};
}

}  // namespace qz::platform
