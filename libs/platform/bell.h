// Wakes one thread from any other. A ring is kept until it is heard.
#pragma once
#include <initializer_list>

#include "base/clock.h"
#include "platform/files.h"

namespace qz::platform {

class Bell {
public:
    Bell();
    void ring() const;
    // Waits for a ring, at most so long, or until one of the other handles has something to read.
    void wait(Clock::duration limit = Clock::duration::max(), std::initializer_list<int> others = {}) const;

private:
    Handle handle_;
};

}  // namespace qz::platform
