// The screens of the user's session. The display is the one that the environment names (DISPLAY); every call here
// finds it again after it went away and came back.
#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

namespace qz::platform {

// Pixels, counted from the left upper corner of the whole desktop.
struct Rect {
    int x = 0, y = 0, width = 0, height = 0;

    int right() const { return x + width; }
    int bottom() const { return y + height; }
    bool empty() const { return width <= 0 || height <= 0; }
    bool operator==(const Rect&) const = default;
};
// What two areas have in common; empty when they don't meet.
inline Rect overlap(const Rect& a, const Rect& b) {
    int x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    return {x, y, std::max(std::min(a.right(), b.right()) - x, 0), std::max(std::min(a.bottom(), b.bottom()) - y, 0)};
}
// The smallest area around both; an empty one doesn't count.
inline Rect around(const Rect& a, const Rect& b) {
    if (a.empty()) return b;
    if (b.empty()) return a;
    int x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    return {x, y, std::max(a.right(), b.right()) - x, std::max(a.bottom(), b.bottom()) - y};
}

struct Monitor {
    Rect area;
    Rect work;  // without the panels of the desktop
    bool primary = false;
};

std::vector<Monitor> monitors();  // in the system's order; none without a display
Rect desktop_area();              // around all monitors; empty without a display
std::uint32_t compositor();       // which blends the windows; another number when it has started anew, 0 without one

// On Wayland the next two know only of the programs that work on X11, too.

// The window that the person works in, with its frame; empty when there is none.
struct ForegroundWindow {
    std::uint32_t id = 0;
    Rect frame;
};
ForegroundWindow foreground_window();
bool left_button_down();

// Whether the person sees the middle of this part of a window: it is on a monitor and on the virtual desktop in view,
// and no window of another program lies over it.
bool in_view(std::uint32_t window, const Rect& part);
// From another virtual desktop, from the task bar, from behind other windows; also where a desktop lets no program put
// itself before the person.
void fetch_into_view(std::uint32_t window);
void put_in_front(std::uint32_t window);  // the same, while the person goes on typing where he was
void calm(std::uint32_t window);          // it no longer asks for attention, as by blinking in a task bar

// While it lives, somebody from elsewhere is at this screen: it does not go dark by itself.
class Visit {
public:
    Visit();
    ~Visit();
    Visit(const Visit&) = delete;

    // Whether the person has ended it, by a sign that his desktop itself shows him.
    bool dismissed() const;

private:
    struct Link;
    std::unique_ptr<Link> link_;
};

}  // namespace qz::platform
