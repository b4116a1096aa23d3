// All screens of the window. A new one is a function in a file of its own and a line in screens.cpp.
#pragma once
#include "desktop/link/window_state.h"
#include "desktop/screens/view.h"

namespace qz::desktop {

using DrawScreen = void(ui::Ui& ui, const WindowState& state, View& view);

DrawScreen main_screen, settings_screen, first_steps_screen, agreement_screen;

DrawScreen& drawn_by(Screen screen);

}  // namespace qz::desktop
