// For what only the older library offers: keyboards, single input devices and smooth text. It would end the whole
// process when the display goes away; a connection from here just fails every later call.
#pragma once
#include <X11/Xlib.h>

#include <memory>

namespace qz::platform::x11 {

struct CloseDisplay {
    void operator()(::Display* display) const;
};
using Xlib = std::unique_ptr<::Display, CloseDisplay>;

Xlib open_xlib();  // null without a display
bool alive(::Display* display);

}  // namespace qz::platform::x11
