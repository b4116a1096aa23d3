#include "display/linux/xlib.h"

#include <X11/Xlib-xcb.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/XTest.h>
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
    if (!display) return display;
    // The library keeps the lock of a display that has ended for the thread that met its end, which expects to exit
    // now: any other thread would wait for ever, even to close it.
    XSetIOErrorExitHandler(display.get(), [](::Display* ended, void*) { XUnlockDisplay(ended); }, nullptr);
    // Extensions keep lists of their displays, made with the first one and deleted with the last, both without a lock.
    // So each display gets into them here, and leaves them under the same lock.
    int major = 2, minor = 2, event, error;
    XIQueryVersion(display.get(), &major, &minor);
    XTestQueryExtension(display.get(), &event, &error, &major, &minor);
    return display;
}

void CloseDisplay::operator()(::Display* display) const {
    std::lock_guard guard(connecting());
    XCloseDisplay(display);
}

bool alive(::Display* display) {
    // The library is not asked: it breaks its own locks when it meets the end of a connection.
    pollfd socket{ConnectionNumber(display), POLLRDHUP, 0};
    return poll(&socket, 1, 0) == 0 && !xcb_connection_has_error(XGetXCBConnection(display));
}

}  // namespace qz::platform::x11
