// Texts and signs that only show something.
#pragma once
#include <string>
#include <string_view>

#include "ui/icon.h"
#include "ui/theme.h"
#include "ui/ui.h"

namespace qz::ui {

struct Style {
    Font font{};
    QColor colour = palette().text_body;
    Qt::Alignment alignment = Qt::AlignLeft;
    double width = 0;  // where it breaks into lines; 0: where there is no more room
    bool cut = false;  // stays one line, and ends there
};
inline Style body() { return {}; }
inline Style note() { return {.font = {13}, .colour = palette().text_muted}; }
inline Style small_note() { return {.font = {12.5, Weight::medium}, .colour = palette().text_muted}; }
inline Style caption() { return {.font = {12}, .colour = palette().text_muted}; }

void label(Ui& ui, const Text& text, const Style& style = body());
void selectable(Ui& ui, const Text& text, const Style& style = body());  // to mark and copy

void heading(Ui& ui, Icon icon, const Text& title);                                    // of a dialog
void section_header(Ui& ui, Icon icon, const Text& title, const Text& subtitle = {});  // of a card
void title(Ui& ui, const Text& title, const QColor& colour, const Text& subtitle = {});
void separator(Ui& ui);

void icon(Ui& ui, Icon icon, const QColor& colour = palette().text_secondary, double side = 16);
enum class Tone { neutral, accent, warning, danger, success };
void status_chip(Ui& ui, const Text& text, Tone tone);
void pill(Ui& ui, const Text& text, const QColor& colour, const QColor& fill);
void warning_note(Ui& ui, const Text& text);

void spinner(Ui& ui, double side = 16);  // something goes on, nobody knows how long
void progress_bar(Ui& ui, double share, const QColor& colour = palette().accent);

struct Value {
    Text name, value;
    bool separator = true;
    bool selectable = false;
    double height = 36;  // at least
};
void value_row(Ui& ui, const Value& value);

void number_display(Ui& ui, std::string_view number);  // this PC's, in large type; grey zeros before it has one
std::string group_number(std::string_view number);     // "123 456 789"

}  // namespace qz::ui
