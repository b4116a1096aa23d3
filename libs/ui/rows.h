// Choices: switches, boxes, one of several. They show the value they are given and return what the person wants:
//
//     if (toggle_row(ui, {.title = "Завершать сеанс", .on = state.ends})) send(SetEnds{!state.ends});
#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "ui/ui.h"

namespace qz::ui {

struct Toggle {
    Text title;
    Text hint = {};
    bool on = false;
    bool enabled = true;
    std::string_view name = {};  // for tests; else its title
};
[[nodiscard]] bool toggle_row(Ui& ui, const Toggle& toggle);
[[nodiscard]] bool auto_update_row(Ui& ui, bool on, bool enabled);

[[nodiscard]] bool check_row(Ui& ui, const Text& text, bool on, bool enabled = true);  // as wide as there is room
[[nodiscard]] bool check_box(Ui& ui, const Text& text, bool on, bool enabled = true);  // as wide as its text
// `about`: what it sets, for a screen reader.
[[nodiscard]] bool radio_row(Ui& ui, const Text& about, const Text& text, bool selected, bool enabled = true);

// These return the index of what was chosen, also when it was chosen before.
struct Choice {
    std::string_view name;  // for tests, which add the index: "mode0"
    Text about;             // what it sets, for a screen reader
    std::vector<Text> labels = {};
    int selected = -1;
    bool enabled = true;
    Text hint = {};
    double width = 0;  // 0: all there is
};
[[nodiscard]] std::optional<int> segmented_choice(Ui& ui, const Choice& choice);
[[nodiscard]] std::optional<int> drop_down(Ui& ui, const Choice& choice);
[[nodiscard]] std::optional<text::Language> language_choice(Ui& ui, text::Language now);

}  // namespace qz::ui
