// The keys of this display by the virtual-key codes that peers send.
#pragma once
#include <X11/Xlib.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "display/linux/key_places.h"

namespace qz::platform {

class Keys {
public:
    Keys() = default;
    // Those of one keyboard, as they are now.
    Keys(::Display* display, unsigned device);
    // 0 when there is no such key. `group` is the one of the keyboard's layouts that is in use.
    int code(std::uint16_t virtual_key, unsigned group) const;
    bool has_alt_gr(unsigned group) const { return platform::has_alt_gr(symbols(group)); }

private:
    struct Key {
        int code;
        std::vector<std::uint32_t> symbols;  // by layout
    };
    KeySymbols symbols(unsigned group) const;
    std::map<std::string, Key, std::less<>> keys_;  // by place
};

}  // namespace qz::platform
