// What is pressed. Everything here returns true when that happened.
#pragma once
#include <string_view>

#include "ui/icon.h"
#include "ui/ui.h"

namespace qz::ui {

enum class ButtonKind {
    primary,  // the one thing to do here
    secondary,
    quiet,
    danger,
    danger_outline,
    danger_soft,
    neutral_soft,
    toggle,
    toggle_warning,
    link
};

struct Button {
    Text text;
    ButtonKind kind = ButtonKind::secondary;
    bool on = false;  // of toggles
    bool enabled = true;
    Icon icon = Icon::none;
    double width = 0;  // at least
    double height = 40;
    std::string_view name;  // for tests; else its text
    Text hint;              // while the pointer rests on it; also what a screen reader says of an icon alone
    Font font{0};           // else what its kind has
};
[[nodiscard]] bool button(Ui& ui, const Button& button);

bool copy_text(std::string_view text);  // stays when this program ends

// Copies `copied`, and says so above the button for a moment.
struct CopyButton {
    std::string_view copied;
    Text text = "Копировать";  // empty: only the icon
    std::string_view name;
    double width = 0, height = 40;
    bool enabled = true;
};
class Status;
bool copy_button(Ui& ui, const CopyButton& button, Status& status);
// This PC's number in one line, with a button that copies it.
bool own_number_line(Ui& ui, std::string_view number, Status& status);

}  // namespace qz::ui
