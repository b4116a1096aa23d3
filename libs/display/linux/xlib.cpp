#include "display/linux/xlib.h"

#include <X11/Xlib-xcb.h>
#include <poll.h>

#include "display/linux/x11.h"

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
    // The library is not asked: it breaks its own locks when it meets the end of a connection.
    pollfd socket{ConnectionNumber(display), POLLRDHUP, 0};
    return poll(&socket, 1, 0) == 0 && !xcb_connection_has_error(XGetXCBConnection(display));
}

}  // namespace qz::platform::x11
