// The person at the PC of a test: acts by the display's own devices, not by those that injected input uses.
#pragma once
#include <string_view>

#include "display/linux/xlib.h"
// Last, since they define words like None.
#include <X11/XKBlib.h>
#include <X11/extensions/XInput.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>

namespace qz::test {

class Hands {
public:
    Hands() : display_(platform::x11::open_xlib()) {
        int count = 0;
        auto* list = XIQueryDevice(display_.get(), XIAllDevices, &count);
        for (int i = 0; i < count; ++i) {
            if (std::string_view(list[i].name).find("XTEST") != std::string_view::npos) continue;
            if (list[i].use == XISlaveKeyboard) keyboard_ = XOpenDevice(display_.get(), list[i].deviceid);
            if (list[i].use == XISlavePointer) mouse_ = XOpenDevice(display_.get(), list[i].deviceid);
        }
        XIFreeDeviceInfo(list);
    }
    Hands(const Hands&) = delete;
    ~Hands() {
        XCloseDevice(display_.get(), keyboard_);
        XCloseDevice(display_.get(), mouse_);
    }
    int keyboard() const { return int(keyboard_->device_id); }
    void key(int code, bool down) {
        XTestFakeDeviceKeyEvent(display_.get(), keyboard_, code, down, nullptr, 0, 0);
        XSync(display_.get(), False);
    }
    void button(int code, bool down) {
        XTestFakeDeviceButtonEvent(display_.get(), mouse_, code, down, nullptr, 0, 0);
        XSync(display_.get(), False);
    }

private:
    platform::x11::Xlib display_;
    XDevice *keyboard_ = nullptr, *mouse_ = nullptr;
};

}  // namespace qz::test
