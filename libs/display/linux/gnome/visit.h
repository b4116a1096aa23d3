// Somebody's work from elsewhere as GNOME's compositor knows it: a mouse and a keyboard of its own, and a sign for the
// person, which ends it by a click.
#pragma once
#include <memory>
#include <span>

#include "display/input.h"

namespace qz::platform::gnome {

// Any thread may use it. What is held down is let go when this ends, however it ends.
class Visit {
public:
    // The one of this process, which all who ask share.
    static std::shared_ptr<Visit> join();
    ~Visit();

    // Does the steps in their order, and waits until the compositor has taken them.
    Injected act(std::span<const InputStep> steps);
    // Whether the person has ended it. Then nothing opens again by itself.
    bool dismissed();

private:
    Visit();
    struct State;
    std::unique_ptr<State> state_;
};

// Whether the person has ended the visit that there is.
bool dismissed();

}  // namespace qz::platform::gnome
