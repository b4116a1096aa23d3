#include "desktop/screens/settings.h"

namespace qz::desktop {

using namespace ui;

void about_tab(Ui& ui, const WindowState&, View&) {
    ui.frame(panel_frame(), [&] { about_header(ui); });
}

}  // namespace qz::desktop
