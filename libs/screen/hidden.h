// Desktops that give no picture: on Wayland a program sees neither the screen nor other programs, but for GNOME's.
#pragma once
#include "base/result.h"
#include "display/capture.h"
#include "pixels/size.h"

namespace qz::picture {

// What the specialist gets to see in place of such a desktop: why, and what helps.
Result<platform::Picture> explanation(Size size);

}  // namespace qz::picture
