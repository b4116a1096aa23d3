// What a person sees before the main screen, once: the agreement, then three steps that set the program up.
#pragma once
#include "desktop/screens/view.h"

namespace qz::desktop {

Screen first_screen();  // that of this start

}  // namespace qz::desktop
