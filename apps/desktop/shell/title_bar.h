// The window's own title bar: it has no other.
#pragma once
#include "desktop/screens/view.h"

namespace qz::desktop {

enum class BarClick { none, home, settings, news, theme, end };

// Also moves the window when the person drags it. `has_end`: the button that ends the session stands here.
BarClick title_bar(ui::Ui& ui, Screen screen, bool has_end);

// Drawn last: they work while a dialog covers everything else.
enum class WindowClick { none, close, minimize };
WindowClick window_buttons(ui::Ui& ui);

}  // namespace qz::desktop
