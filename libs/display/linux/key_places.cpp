#include "display/linux/key_places.h"

#include <X11/keysym.h>

#include <algorithm>
#include <array>

namespace qz::platform {
namespace {

constexpr struct {
    std::uint16_t virtual_key;
    std::string_view name;
} places[] = {
    {0x03, "PAUS"},  // with Ctrl
    {0x08, "BKSP"},
    {0x09, "TAB"},
    {0x0c, "KP5"},  // without NumLock
    {0x0d, "RTRN"},
    {0x13, "PAUS"},
    {0x14, "CAPS"},
    {0x15, "HNGL"},
    {0x19, "HJCV"},
    {0x1b, "ESC"},
    {0x1c, "HENK"},
    {0x1d, "MUHE"},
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
    {0x2f, "HELP"},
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
    // browser, sound and programs
    {0xa6, "I166"},
    {0xa7, "I167"},
    {0xa8, "I181"},
    {0xa9, "STOP"},
    {0xaa, "I225"},
    {0xab, "I164"},
    {0xac, "I180"},
    {0xad, "MUTE"},
    {0xae, "VOL-"},
    {0xaf, "VOL+"},
    {0xb0, "I171"},
    {0xb1, "I173"},
    {0xb2, "I174"},
    {0xb3, "I172"},
    {0xb4, "I163"},
    {0xb5, "I234"},
    {0xb6, "I165"},
    {0xb7, "I148"},
    // digits and letters, these as in the US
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
    {0x6c, "I129"},
    {0x6d, "KPSU"},
    {0x6e, "KPDL"},
    {0x6f, "KPDV"},
    {0xc2, "I129"},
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

// The keys with signs, and their codes in each family of layouts, which one of the signs tells.
constexpr std::array<std::string_view, 13> sign_places = {"TLDE", "AE11", "AE12", "AD11", "AD12", "BKSL", "AC10",
                                                          "AC11", "AB07", "AB08", "AB09", "AB10", "LSGT"};
constexpr struct {
    std::string_view place;
    std::uint32_t symbol;
    std::array<std::uint8_t, sign_places.size()> codes;
} layouts[] = {
    // German, Spanish, Italian
    {"AD12", XK_plus, {0xdc, 0xdb, 0xdd, 0xba, 0xbb, 0xbf, 0xc0, 0xde, 0, 0xbc, 0xbe, 0xbd, 0xe2}},
    // Swedish, Finnish, Danish, Norwegian
    {"AE11", XK_plus, {0xdc, 0xbb, 0xdb, 0xdd, 0xba, 0xbf, 0xc0, 0xde, 0, 0xbc, 0xbe, 0xbd, 0xe2}},
    // Portuguese
    {"AD11", XK_plus, {0xdc, 0xdb, 0xdd, 0xbb, 0xba, 0xbf, 0xc0, 0xde, 0, 0xbc, 0xbe, 0xbd, 0xe2}},
    // French
    {"AB10", XK_exclam, {0xde, 0xdb, 0xbb, 0xdd, 0xba, 0xdc, 0, 0xc0, 0xbc, 0xbe, 0xbf, 0xdf, 0xe2}},
    // Belgian
    {"AB10", XK_equal, {0xde, 0xdb, 0xbd, 0xdd, 0xba, 0xdc, 0, 0xc0, 0xbc, 0xbe, 0xbf, 0xbb, 0xe2}},
    // Swiss
    {"BKSL", XK_dollar, {0xbf, 0xdb, 0xdd, 0xba, 0xc0, 0xdf, 0xde, 0xdc, 0, 0xbc, 0xbe, 0xbd, 0xe2}},
    // British
    {"BKSL", XK_numbersign, {0xdf, 0xbd, 0xbb, 0xdb, 0xdd, 0xde, 0xba, 0xc0, 0, 0xbc, 0xbe, 0xbf, 0xdc}},
    // US, Russian and the rest
    {"", 0, {0xc0, 0xbd, 0xbb, 0xdb, 0xdd, 0xdc, 0xba, 0xde, 0, 0xbc, 0xbe, 0xbf, 0xe2}},
};

bool is_letter(std::uint16_t key) { return key >= 'A' && key <= 'Z'; }

std::string_view sign_place(std::uint16_t key, const KeySymbols& symbols) {
    // Only Brazilian keyboards have a key of its own for "/".
    if (key == 0xc1) return symbols("AB11") ? "AB11" : symbols("AB10") == XK_slash ? "AB10" : "KPDV";
    const auto* layout = std::ranges::find_if(
        layouts, [&](const auto& one) { return one.place.empty() || symbols(one.place) == one.symbol; });
    const auto code = std::ranges::find(layout->codes, key);
    if (code != layout->codes.end()) return sign_places[code - layout->codes.begin()];
    // Where these need Shift, the numeric pad has them too.
    return key == 0xbb ? "KPAD" : key == 0xbd ? "KPSU" : "";
}

}  // namespace

std::string_view key_place(std::uint16_t virtual_key, const KeySymbols& symbols) {
    if (is_letter(virtual_key)) {
        const std::uint32_t letter = virtual_key - 'A' + XK_a;
        for (const auto& place : places)
            if (is_letter(place.virtual_key) && symbols(place.name) == letter) return place.name;
        for (const auto place : sign_places)
            if (symbols(place) == letter) return place;
    }
    const auto* place = std::ranges::find(places, virtual_key, [](const auto& one) { return one.virtual_key; });
    return place != std::end(places) ? place->name : virtual_key ? sign_place(virtual_key, symbols) : "";
}

bool repeats(std::uint16_t virtual_key) {
    constexpr std::uint16_t silent[] = {0x14, 0x5b, 0x5c, 0x90, 0x91, 0xa0, 0xa1, 0xa2, 0xa3, 0xa4, 0xa5};
    return std::ranges::find(silent, virtual_key) == std::end(silent);
}

bool has_alt_gr(const KeySymbols& symbols) {
    const auto symbol = symbols("RALT");
    return symbol == XK_ISO_Level3_Shift || symbol == XK_Mode_switch;
}

}  // namespace qz::platform
