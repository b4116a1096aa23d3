// The settings. A tab is a function that draws its cards, each of them a group of settings. A control shows what the
// service said last: it changes when the answer has come, and stays as it was when the service refuses.
#pragma once
#include "desktop/screens/screens.h"
#include "ui/kit.h"

namespace qz::desktop {

// A file for each, settings_<tab>.cpp
DrawScreen general_tab, access_tab, files_tab, network_tab, about_tab;

void card(ui::Ui& ui, ui::Icon icon, const ui::Text& title, const ui::Text& subtitle, const ui::Content& content);

}  // namespace qz::desktop
