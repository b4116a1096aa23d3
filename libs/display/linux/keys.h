// Which key of this display is meant by a virtual-key code: the one at the same place of the keyboard.
#pragma once
#include <X11/Xlib.h>

#include <cstdint>
#include <map>

namespace qz::platform {

class Keys {
public:
    Keys() = default;
    explicit Keys(::Display* display);
    int code(std::uint16_t virtual_key) const;  // 0 when the keyboard has no such key

private:
    std::map<std::uint16_t, int> codes_;
};

}  // namespace qz::platform
