// Desktops that are not shown: on Wayland a program sees neither the screen nor other programs, but for GNOME's. A PC
// without an access password doesn't show its sign-in screen. And while there is no desktop, the last one must not seem
// to be there.
#pragma once
#include "base/result.h"
#include "display/capture.h"
#include "pixels/size.h"

namespace qz::picture {

enum class Hidden { on_wayland, sign_in_screen, no_desktop };

// What the specialist gets to see in place of such a desktop: why, and what helps; black where there is none.
Result<platform::Picture> explanation(Size size, Hidden why);

}  // namespace qz::picture
