#include "display/linux/keys.h"

#include <X11/XKBlib.h>

#include <cstring>
#include <string_view>

namespace qz::platform {
namespace {

// The display names keys by row and place: AC01 is the first of the middle row of letters.
constexpr struct {
    std::uint16_t virtual_key;
    const char* name;
} places[] = {
    {0x08, "BKSP"},
    {0x09, "TAB"},
    {0x0d, "RTRN"},
    {0x13, "PAUS"},
    {0x14, "CAPS"},
    {0x1b, "ESC"},
    {0x20, "SPCE"},
    {0x21, "PGUP"},
    {0x22, "PGDN"},
    {0x23, "END"},
    {0x24, "HOME"},
    {0x25, "LEFT"},
    {0x26, "UP"},
    {0x27, "RGHT"},
    {0x28, "DOWN"},
    {0x2c, "PRSC"},
    {0x2d, "INS"},
    {0x2e, "DELE"},
    {0x5b, "LWIN"},
    {0x5c, "RWIN"},
    {0x5d, "COMP"},
    {0x90, "NMLK"},
    {0x91, "SCLK"},
    {0xa0, "LFSH"},
    {0xa1, "RTSH"},
    {0xa2, "LCTL"},
    {0xa3, "RCTL"},
    {0xa4, "LALT"},
    {0xa5, "RALT"},
    {0xad, "MUTE"},
    {0xae, "VOL-"},
    {0xaf, "VOL+"},
    // digits and letters
    {'1', "AE01"},
    {'2', "AE02"},
    {'3', "AE03"},
    {'4', "AE04"},
    {'5', "AE05"},
    {'6', "AE06"},
    {'7', "AE07"},
    {'8', "AE08"},
    {'9', "AE09"},
    {'0', "AE10"},
    {'Q', "AD01"},
    {'W', "AD02"},
    {'E', "AD03"},
    {'R', "AD04"},
    {'T', "AD05"},
    {'Y', "AD06"},
    {'U', "AD07"},
    {'I', "AD08"},
    {'O', "AD09"},
    {'P', "AD10"},
    {'A', "AC01"},
    {'S', "AC02"},
    {'D', "AC03"},
    {'F', "AC04"},
    {'G', "AC05"},
    {'H', "AC06"},
    {'J', "AC07"},
    {'K', "AC08"},
    {'L', "AC09"},
    {'Z', "AB01"},
    {'X', "AB02"},
    {'C', "AB03"},
    {'V', "AB04"},
    {'B', "AB05"},
    {'N', "AB06"},
    {'M', "AB07"},
    // punctuation
    {0xba, "AC10"},
    {0xbb, "AE12"},
    {0xbc, "AB08"},
    {0xbd, "AE11"},
    {0xbe, "AB09"},
    {0xbf, "AB10"},
    {0xc0, "TLDE"},
    {0xdb, "AD11"},
    {0xdc, "BKSL"},
    {0xdd, "AD12"},
    {0xde, "AC11"},
    {0xe2, "LSGT"},
    // numeric pad
    {0x60, "KP0"},
    {0x61, "KP1"},
    {0x62, "KP2"},
    {0x63, "KP3"},
    {0x64, "KP4"},
    {0x65, "KP5"},
    {0x66, "KP6"},
    {0x67, "KP7"},
    {0x68, "KP8"},
    {0x69, "KP9"},
    {0x6a, "KPMU"},
    {0x6b, "KPAD"},
    {0x6d, "KPSU"},
    {0x6e, "KPDL"},
    {0x6f, "KPDV"},
    // function keys
    {0x70, "FK01"},
    {0x71, "FK02"},
    {0x72, "FK03"},
    {0x73, "FK04"},
    {0x74, "FK05"},
    {0x75, "FK06"},
    {0x76, "FK07"},
    {0x77, "FK08"},
    {0x78, "FK09"},
    {0x79, "FK10"},
    {0x7a, "FK11"},
    {0x7b, "FK12"},
    {0x7c, "FK13"},
    {0x7d, "FK14"},
    {0x7e, "FK15"},
    {0x7f, "FK16"},
    {0x80, "FK17"},
    {0x81, "FK18"},
    {0x82, "FK19"},
    {0x83, "FK20"},
    {0x84, "FK21"},
    {0x85, "FK22"},
    {0x86, "FK23"},
    {0x87, "FK24"},
};

}  // namespace

Keys::Keys(::Display* display) {
    auto* keyboard = XkbGetKeyboard(display, XkbAllComponentsMask, XkbUseCoreKbd);
    if (keyboard && keyboard->names && keyboard->names->keys) {
        for (int code = keyboard->min_key_code; code <= keyboard->max_key_code; ++code) {
            const char* name = keyboard->names->keys[code].name;  // not ended by a zero when it has 4 letters
            std::string_view known(name, strnlen(name, XkbKeyNameLength));
            for (const auto& place : places)
                if (known == place.name) codes_.emplace(place.virtual_key, code);
        }
    }
    if (keyboard) XkbFreeKeyboard(keyboard, 0, True);
}

int Keys::code(std::uint16_t virtual_key) const {
    auto found = codes_.find(virtual_key);
    return found == codes_.end() ? 0 : found->second;
}

}  // namespace qz::platform
