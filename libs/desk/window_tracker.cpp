#include "desk/window_tracker.h"

#include <algorithm>
#include <utility>

namespace qz::desk {
namespace {

constexpr auto look_every = 50ms;
constexpr auto settled_after = 250ms;

// In 1/65535 of the screen.
DesktopFeed::WindowFrame on_screen(const platform::Rect& part, const platform::Rect& screen) {
    auto place = [](int offset, int size) {
        return std::uint16_t(
            std::min<std::int64_t>((std::int64_t(offset) * 65535 + (size - 1) / 2) / (size - 1), 65535));
    };
    auto length = [](int part, int size) {
        return std::uint16_t(std::clamp<std::int64_t>((std::int64_t(part) * 65535 + size / 2) / size, 1, 65535));
    };
    return {0, place(part.x - screen.x, screen.width), place(part.y - screen.y, screen.height),
            length(part.width, screen.width), length(part.height, screen.height)};
}

}  // namespace

std::optional<DesktopFeed::WindowFrame> WindowTracker::forget() {
    window_ = {};
    if (!std::exchange(told_.dragging, false)) return {};
    return told_;
}

std::optional<DesktopFeed::WindowFrame> WindowTracker::look(const platform::Rect& screen) {
    auto now = Clock::now();
    if (looked_ && now - *looked_ < look_every) return {};
    looked_ = now;
    auto window = platform::foreground_window();
    auto seen = overlap(window.frame, screen);
    if (seen.width < 2 || seen.height < 2) return forget();
    if (window.id != window_.id) {
        auto last = forget();
        window_ = window;
        told_ = on_screen(seen, screen);
        return last;
    }
    if (window.frame != window_.frame) {
        window_ = window;
        moved_ = now;
        told_ = on_screen(seen, screen);
        told_.dragging = true;
        return told_;
    }
    if (!told_.dragging || now - moved_ < settled_after || platform::left_button_down()) return {};
    told_.dragging = false;
    return told_;
}

}  // namespace qz::desk
