// The window's colours, in a light and a dark theme.
#pragma once
#include <QColor>
#include <functional>

#include "platform/places.h"

namespace qz::ui {

enum class Theme { system, light, dark };  // what the person chose; `system` follows the desktop

// Reads the choice from `file`, where set_theme keeps it, and calls `changed` whenever the desktop turns dark or light.
void open_theme(const platform::Path& file, std::function<void()> changed);
Theme theme();
void set_theme(Theme choice);  // for this run also when it can't be kept
bool dark_mode();

struct Palette {
    QColor window_bg;
    QColor surface;         // cards, panels, secondary buttons
    QColor surface_sunken;  // pressed secondary surfaces, insets
    QColor hover_bg;
    QColor border;         // also dividers and the track of a progress bar
    QColor border_strong;  // hovered borders
    QColor rim;            // of fields, boxes and switches: 3:1 against what they lie on
    QColor text_strong;    // headings, the PC's number
    QColor text_secondary;
    QColor text_body;
    QColor text_muted;  // hints, captions
    QColor neutral_dot;
    QColor text_hint;
    QColor disabled_bg;
    QColor disabled_text;
    QColor accent;
    QColor accent_hover;
    QColor accent_pressed;
    QColor accent_soft;  // of what is selected
    QColor accent_text;  // links, selected text
    QColor success;
    QColor success_soft;
    QColor warning;
    QColor warning_soft;
    QColor danger;
    QColor danger_hover;
    QColor danger_soft;
    QColor chrome_icon;  // on the title bar
    QColor chrome_icon_hover;
    QColor chrome_hover_bg;
    QColor control_bg;  // text fields, check boxes without a tick
};
const Palette& palette();

// From a (share 0) to b (share 1), in linear light.
QColor mix(const QColor& a, const QColor& b, double share);
QColor faded(QColor colour, double opacity);

}  // namespace qz::ui
