#include "desktop/screens/screens.h"

namespace qz::desktop {

DrawScreen* drawn_by(Screen screen) {
    switch (screen) {
        case Screen::main:
            return main_screen;
        case Screen::settings:
            return settings_screen;
        case Screen::first_steps:
        case Screen::agreement:
            break;
    }
    return nullptr;
}

}  // namespace qz::desktop
