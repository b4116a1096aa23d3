#include "display/linux/keys.h"

#include <X11/XKBlib.h>

#include <cstring>

namespace qz::platform {

Keys::Keys(::Display* display, unsigned device) {
    // Not all at once: under Wayland the keyboard has no geometry, and then there would be nothing.
    auto* keyboard = XkbGetMap(display, XkbAllMapComponentsMask, device);
    if (keyboard && XkbGetNames(display, XkbKeyNamesMask, keyboard) == Success && keyboard->names->keys) {
        for (int code = keyboard->min_key_code; code <= keyboard->max_key_code; ++code) {
            const char* name = keyboard->names->keys[code].name;  // not ended by a zero when it has 4 letters
            Key key{code, {}};
            for (int group = 0; group < XkbKeyNumGroups(keyboard, code); ++group)
                key.symbols.push_back(std::uint32_t(XkbKeySymEntry(keyboard, code, 0, group)));
            keys_.emplace(std::string(name, strnlen(name, XkbKeyNameLength)), std::move(key));
        }
    }
    if (keyboard) XkbFreeKeyboard(keyboard, 0, True);
}

KeySymbols Keys::symbols(unsigned group) const {
    return [this, group](std::string_view place) -> std::uint32_t {
        const auto key = keys_.find(place);
        if (key == keys_.end() || key->second.symbols.empty()) return 0;
        return key->second.symbols[group % key->second.symbols.size()];
    };
}

int Keys::code(std::uint16_t virtual_key, unsigned group) const {
    const auto key = keys_.find(key_place(virtual_key, symbols(group)));
    return key == keys_.end() ? 0 : key->second.code;
}

}  // namespace qz::platform
