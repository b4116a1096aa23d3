#include "desktop/screens/settings.h"

namespace qz::desktop {

using namespace ui;

void network_tab(Ui&, const WindowState&, View&) {}

}  // namespace qz::desktop
