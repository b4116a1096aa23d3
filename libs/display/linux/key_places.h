// Which key is meant by a virtual-key code. For letters and signs that depends on the layout: the codes go with what a
// key gives, not with where it is.
#pragma once
#include <cstdint>
#include <functional>
#include <string_view>

namespace qz::platform {

// The key symbol of X that the key at this place gives by itself in the layout of the moment; 0 for none. Places have
// the names of keyboard descriptions: AC01 is the first of the middle row of letters.
using KeySymbols = std::function<std::uint32_t(std::string_view place)>;

std::string_view key_place(std::uint16_t virtual_key, const KeySymbols& symbols);  // empty when no key is meant

// Whether a keyboard repeats this key while it is held: not those that change what others mean.
bool repeats(std::uint16_t virtual_key);

// Whether the right Alt key is AltGr there. Peers then report a left Ctrl key with it, which nobody pressed.
bool has_alt_gr(const KeySymbols& symbols);
inline constexpr std::uint16_t left_ctrl = 0xa2, right_alt = 0xa5;

}  // namespace qz::platform
