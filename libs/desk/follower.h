// What the person sees now: his desktop, or the sign-in screen in its place.
#pragma once
#include <optional>
#include <string>
#include <utility>

#include "base/clock.h"
#include "display/display.h"

namespace qz::desk {

// One for each thread that captures; call prepare before every capture.
class Follower {
public:
    // The area to capture when `screen` is wanted: on the sign-in screen the whole primary monitor. Nothing while
    // nobody is logged on and that screen is not to be shown.
    std::optional<platform::Rect> prepare(bool logon_screen, const platform::Rect& screen);

    bool take_switched() { return std::exchange(switched_, false); }  // whether it became the other one

private:
    std::string desktop_;
    bool logged_on_ = true, switched_ = false;
    std::optional<Instant> checked_;
};

}  // namespace qz::desk
