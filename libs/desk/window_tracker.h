// Follows the frame of the window that the person works in, so that viewers can move its picture while it is dragged.
#pragma once
#include <optional>

#include "base/clock.h"
#include "desk/feed.h"
#include "display/display.h"

namespace qz::desk {

class WindowTracker {
public:
    // What to tell the viewers; `change` is left to whoever keeps it.
    std::optional<DesktopFeed::WindowFrame> look(const platform::Rect& screen);
    std::optional<DesktopFeed::WindowFrame> forget();

private:
    platform::ForegroundWindow window_;
    DesktopFeed::WindowFrame told_;
    std::optional<Instant> looked_;
    Instant moved_;
};

}  // namespace qz::desk
