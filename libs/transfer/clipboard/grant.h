// The permission for one piece of clipboard work: until a deadline, for the session that is at the PC's own screen
// now, and until its owner takes it back. Whoever works looks at it before every step, also in another process.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>

#include "base/clock.h"
#include "platform/shared_memory.h"

namespace qz::clip {

class Cancel {
public:
    void set();
    bool is_set() const { return set_; }

    // For the helper of the user `reader`: a number under which it sees this being set; 0 when that can't be done.
    std::uint64_t share(std::uint32_t reader);

private:
    std::atomic<bool> set_ = false;
    std::mutex lock_;  // of what is below
    std::optional<platform::SharedMemory> shared_;
    std::uint64_t name_ = 0;
};

struct Grant {
    std::shared_ptr<Cancel> cancel;
    Instant deadline;
    std::uint32_t session;

    // Nothing while no session is at the screen.
    static std::optional<Grant> make(Clock::duration time);
    bool valid() const;
};

// The same permission, as the helper sees it.
class SharedGrant {
public:
    SharedGrant(std::uint64_t cancel, std::uint64_t deadline);  // as Cancel::share and to_millis gave them
    bool valid() const;

private:
    std::optional<platform::SharedMemory> cancel_;
    std::uint64_t deadline_;
};
std::uint64_t to_millis(Instant time);  // the same for all processes of this PC

}  // namespace qz::clip
