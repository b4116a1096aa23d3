// Which of the person's keyboard layouts is in use on a GNOME desktop.
#pragma once
#include <optional>

namespace qz::platform::gnome {

// Its number among those of the keyboard; nothing where the desktop doesn't note it.
std::optional<unsigned> layout_in_use();

}  // namespace qz::platform::gnome
