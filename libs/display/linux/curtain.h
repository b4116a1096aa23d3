// The black curtain, and the desktop that lies under it.
//
// The curtain is two windows: one above all others, and one in the layer over them that composite managers draw in.
// Either alone leaves gaps. Under it lies a window with the wallpaper, which could not be read otherwise. Whoever
// captures learns of the curtain by a selection that its window owns, so it also works across processes. Where a
// composite manager paints the whole desktop in a window of its own, that is what lies under the curtain.
#pragma once
#include <X11/Xlib.h>
#include <xcb/damage.h>
#include <xcb/render.h>

#include <map>
#include <vector>

#include "display/linux/x11.h"

namespace qz::platform::x11 {

class Curtain {
public:
    static Result<std::unique_ptr<Curtain>> raise();
    ~Curtain();

    int handle() const;  // readable when `keep` has something to do
    void keep();         // stays on top of windows that opened since, and of a desktop that grew

private:
    Curtain() = default;
    xcb_window_t find_painting() const;
    void announce(xcb_window_t painting);
    void cover();

    Connection link_;
    xcb_window_t layer_ = 0, over_layer_ = 0, over_windows_ = 0, wallpaper_ = 0, painting_ = 0;
};
void keep_above_curtain(const Connection& link, xcb_window_t window);

// The curtain's window; 0 while there is none.
xcb_window_t curtain_window(const Connection& link);
// Lets the connection know when that changes; returns the number of those events.
std::uint8_t watch_curtain(const Connection& link);

// A part of the desktop as it would be seen without the curtain, put together from the windows' own pictures.
// The connection must get the events of the root window's children.
class UnderCurtain {
public:
    UnderCurtain(const Connection& link, const Rect& area, xcb_window_t curtain);
    ~UnderCurtain();
    UnderCurtain(const UnderCurtain&) = delete;

    Rect take(const xcb_generic_event_t& event);  // what the event changed, in desktop pixels
    xcb_drawable_t picture();                     // up to date

private:
    void list_windows();
    void drop_layers();

    const Connection& link_;
    Rect area_;
    xcb_window_t curtain_;
    std::uint8_t damage_event_, shape_event_;
    struct Format {
        xcb_render_pictformat_t number = 0;
        bool transparent = false;
    };
    std::map<xcb_visualid_t, Format> formats_;
    struct Layer {
        xcb_window_t window;
        Rect place;
        xcb_render_picture_t source;
        xcb_damage_damage_t damage;
        bool transparent;
    };
    std::vector<Layer> layers_;  // bottom to top
    bool outdated_ = false;      // windows came, went or moved
    xcb_pixmap_t pixmap_;
    xcb_render_picture_t target_;
};

}  // namespace qz::platform::x11
