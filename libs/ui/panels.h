// Frames for ui.frame(), and dialogs.
#pragma once
#include "ui/ui.h"

namespace qz::ui {

Frame panel_frame();  // cards of the main screen and the settings
Frame card_frame();   // dialogs

// Content that is one button as a whole, such as a card or a line that copies itself.
struct Area {
    std::string_view name;  // for tests
    Text label;             // what a screen reader says
    Text hint = {};
    bool enabled = true;
};
[[nodiscard]] bool pressable(Ui& ui, const Area& area, const Frame& frame, const Content& content);

struct Dialog {
    std::string_view name;
    Text title;  // what a screen reader says; the content shows it
    double width = 380;
};
// Covers the window while it is called, and nothing below can be reached. True when the person wants it to go: Escape,
// or a click beside it. The Enter and Space that opened it press nothing in it.
[[nodiscard]] bool dialog(Ui& ui, const Dialog& dialog, const Content& content);

}  // namespace qz::ui
