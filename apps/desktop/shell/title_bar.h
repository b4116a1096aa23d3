// The window's own title bar: it has no other.
#pragma once
#include "desktop/screens/view.h"

namespace qz::desktop {

enum class BarClick { none, home, settings, news, theme, end };

// Also moves the window when the person drags it. In a session it has the button that ends it, unless the screen has.
BarClick title_bar(ui::Ui& ui, Screen screen, bool in_session);

// Drawn last: they work while a dialog covers everything else.
enum class WindowClick { none, close, minimize };
WindowClick window_buttons(ui::Ui& ui);

}  // namespace qz::desktop
