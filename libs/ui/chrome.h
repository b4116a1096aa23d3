// What belongs to the window itself: buttons of its bars, its screens, and who made it.
#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "ui/icon.h"
#include "ui/ui.h"

namespace qz::ui {

double ui_scale();  // QZ_UI_SCALE, 0.75 to 3

enum class TitleButton { close, minimize };
[[nodiscard]] bool title_button(Ui& ui, TitleButton button, double height);
// `name`: for tests. `active`: what it opens is open.
[[nodiscard]] bool top_bar_button(Ui& ui, std::string_view name, Icon icon, const Text& hint, bool active = false);

struct Tab {
    Icon icon;
    Text text;
};
// The index of the one that was chosen. Where there is little room, the icons go.
[[nodiscard]] std::optional<int> tab_bar(Ui& ui, const std::vector<Tab>& tabs, int selected);

// The screen named so, in all the room that is left; a new one fades in, with its text fields.
void screen(Ui& ui, std::string_view name, const Content& content);

void brand_logo(Ui& ui, double height = 38);
void about_header(Ui& ui, const Text& subtitle = {});
void about_mascot(Ui& ui, const Content& beside);  // `beside` stands at its left

}  // namespace qz::ui
