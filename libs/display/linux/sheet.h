// A picture of the screen that is renewed in stripes, each time that nobody holds it.
#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "base/result.h"

namespace qz::platform {

inline constexpr int stripe_rows = 32;

struct Sheet {
    std::shared_ptr<std::uint8_t> memory;
    std::vector<bool> stale;  // its stripes that no longer show the screen

    // The fence makes what others did with the picture come before our writing.
    bool free() const {
        if (memory.use_count() != 1) return false;
        std::atomic_thread_fence(std::memory_order_acquire);
        return true;
    }
};

inline std::unexpected<Error> no_picture() { return fail("экран не снят"); }

}  // namespace qz::platform
