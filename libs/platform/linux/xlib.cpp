#include "platform/linux/xlib.h"

#include <X11/Xlib-xcb.h>

#include "platform/linux/x11.h"

namespace qz::platform::x11 {

Xlib open_xlib() {
    [[maybe_unused]] static const bool once = [] {
        XSetErrorHandler([](::Display*, XErrorEvent*) { return 0; });
        XSetIOErrorHandler([](::Display*) { return 0; });
        return true;
    }();
    std::lock_guard guard(connecting());
    Xlib display(XOpenDisplay(nullptr));
    if (display) XSetIOErrorExitHandler(display.get(), [](::Display*, void*) {}, nullptr);
    return display;
}

bool alive(::Display* display) {
    XPending(display);  // notices an end that nobody has met yet
    return !xcb_connection_has_error(XGetXCBConnection(display));
}

}  // namespace qz::platform::x11
