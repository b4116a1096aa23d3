#include "desktop/screens/settings.h"

namespace qz::desktop {

using namespace ui;

void access_tab(Ui&, const WindowState&, View&) {}

}  // namespace qz::desktop
