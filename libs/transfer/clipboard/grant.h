// The permission for one piece of clipboard work: until a deadline, for the session that is at the PC's own screen
// now, and until its owner takes it back. Whoever works looks at it before every step, also in the helper process.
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

    // Lets the helper of the user `reader` see it under the number that this returns; 0 when that can't be done.
    std::uint64_t share(std::uint32_t reader);

private:
    std::atomic<bool> set_ = false;
    std::mutex lock_;  // of what the helper sees
    std::optional<platform::SharedMemory> shared_;
};

struct Grant {
    std::shared_ptr<Cancel> cancel;
    Instant deadline;
    std::uint32_t session;

    // Nothing while no session is at the screen, or that one has no display yet.
    static std::optional<Grant> make(Clock::duration time);
    bool valid() const;
};

// The same in the helper, from the number that Cancel::share gave and the deadline in milliseconds.
class SharedGrant {
public:
    SharedGrant(std::uint64_t cancel, std::uint64_t deadline);
    bool valid() const;

private:
    std::optional<platform::SharedMemory> cancel_;
    std::uint64_t deadline_;
};
std::uint64_t to_millis(Instant time);

}  // namespace qz::clip
