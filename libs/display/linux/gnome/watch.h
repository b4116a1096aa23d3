// Pictures of a GNOME desktop on Wayland, as display/capture.h promises them.
#pragma once
#include "display/capture.h"

namespace qz::platform::gnome {

Result<std::unique_ptr<ScreenWatch::Source>> watch(const Rect& area);

}  // namespace qz::platform::gnome
