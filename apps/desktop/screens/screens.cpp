/*
 * Picks the drawing function of a screen; without a default, compilers can warn of a Screen that
 * has no case, and main_screen serves whatever leaves the switch.
 */
#include "desktop/screens/screens.h"

namespace qz::desktop {

DrawScreen& drawn_by(Screen screen) {
    switch (screen) {
        case Screen::settings:
            return settings_screen;
        case Screen::first_steps:
            return first_steps_screen;
        case Screen::agreement:
            return agreement_screen;
        case Screen::main:
            break;
    }
    return main_screen;
}

}  // namespace qz::desktop
