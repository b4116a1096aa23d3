// A peer's input on its way to the thread or process that applies it.
#pragma once
#include <mutex>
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

private:
    std::mutex lock_;
    std::vector<Entry> entries_;
};

}  // namespace qz::desk
