// Where people type.
#pragma once
#include <string>
#include <string_view>

#include "ui/icon.h"
#include "ui/ui.h"

namespace qz::ui {

struct TextField {
    std::string_view name;  // for tests
    Text label = {};        // what a screen reader says; else the hint
    Text hint = {};         // while it is empty
    double width = 0;       // 0: all there is
    double height = 40;
    double points = 14;
    int limit = 32767;    // characters
    bool lines = false;   // several
    bool secret = false;  // shows dots
    bool error = false;
    bool enabled = true;
    Icon icon = Icon::none;    // at its left
    Icon button = Icon::none;  // at its right
    Text button_hint = {};
};

struct TextFieldResponse {
    bool changed = false;
    bool submitted = false;  // Enter
    bool focused = false;
    bool left = false;  // the keyboard has just gone elsewhere
    bool button_clicked = false;
};

// Changes `text` when the person types, and shows it when the program changes it.
TextFieldResponse text_field(Ui& ui, std::string& text, const TextField& field);

}  // namespace qz::ui
