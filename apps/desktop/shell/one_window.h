// Each session of a person has one window: starting the program again shows the one that is there.
#pragma once
#include <functional>
#include <thread>

#include "base/loop.h"

namespace qz::desktop {

bool is_first_start();     // and stays it until the process ends
void show_first_window();  // of the process that is; waits for it when that is just starting

// What the running program is asked from outside. Both are called on a thread of its own.
class OutsideCalls {
public:
    // `show`: the program was started again. `end`: the session closes, or somebody ends the process.
    OutsideCalls(std::function<void()> show, std::function<void()> end);
    ~OutsideCalls();

private:
    Loop loop_;
    std::jthread thread_;
};

}  // namespace qz::desktop
