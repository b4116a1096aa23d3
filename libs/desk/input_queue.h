// A peer's input on its way to the thread or process that applies it.
#pragma once
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <vector>

#include "base/clock.h"
#include "proto/input.h"

namespace qz::desk {

class InputQueue {
public:
    struct Entry {
        Instant queued;
        proto::InputEvent event;
    };

    // Keeps the queue short: a place replaces the one just before it, and a button or wheel step brings its own.
    void push(const proto::InputEvent& event);
    std::vector<Entry> take();
    // Returns when something was pushed, at the latest after `most`.
    void wait(Clock::duration most, std::stop_token stop);

private:
    std::mutex lock_;
    std::condition_variable_any pushed_;
    std::vector<Entry> entries_;
};

}  // namespace qz::desk
