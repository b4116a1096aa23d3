// The pointer of a GNOME desktop on Wayland, as display/cursor.h promises it.
#pragma once
#include "display/cursor.h"

namespace qz::platform::gnome {

std::unique_ptr<CursorWatch::Source> follow_pointer();

}  // namespace qz::platform::gnome
