// Whether a specialist may run commands here besides what he sees and does on the screen.
#pragma once
#include "desktop/link/window_state.h"
#include "desktop/screens/view.h"

namespace qz::desktop {

void terminal_question(ui::Ui& ui, const WindowState& state, View& view);

}  // namespace qz::desktop
