/*
 * Shows an editable field and keeps its text in step with a string of the caller. text_field takes
 * the room, has place_edit put the Qt widget inside it, lets agree settle whose text counts, and
 * then draws the box, icon and button around the widget. What must last from one frame to the next
 * lies in the Edit entry and in the window's memory, keyed by the field's id. The caller has to
 * pass the same name each time, or that state is lost.
 */
#include "ui/fields.h"

#include <QLineEdit>
#include <QPlainTextEdit>

#include "ui/edit.h"
#include "ui/paint.h"

namespace qz::ui {
namespace {

// Whoever changed the text since the last frame wins: the person, else the program.
bool agree(Edit& edit, std::string& text, int limit) {
    const auto fill = [&](const QString& wanted) {
        edit.line ? edit.line->setText(wanted) : edit.lines->setPlainText(wanted);
    };
    const QString shown = edit.line ? edit.line->text() : edit.lines->toPlainText();
    // `agreed` is what both sides held after the last frame, so a widget that differs from it was
    // typed into. With a limit of 3, typing "abcd" makes `agreed` "abc", which goes to the widget
    // and to `text`. If nothing was typed, `text` is taken, and the widget is filled only when it
    // shows something else; filling it each time would move the cursor.
    const bool typed = shown != edit.agreed;
    edit.agreed = typed ? shown.left(limit) : QString::fromStdString(text);
    if (edit.agreed != shown) fill(edit.agreed);
    if (typed) text = edit.agreed.toStdString();
    return typed;
}

template <class Widget>
void describe(Widget& widget, const TextField& field) {
    const QString& name = field.label.empty() ? field.hint.shown() : field.label.shown();
    if (widget.accessibleName() != name) widget.setAccessibleName(name);  // each call tells screen readers
    if (widget.placeholderText() != field.hint.shown()) widget.setPlaceholderText(field.hint.shown());
}

void draw_field(Ui& ui, const TextField& field, const QRectF& place, double hover, double focus) {
    const Palette& colours = palette();
    // Hover is mixed in first and focus over it, so focus prevails when both are on. An error
    // replaces the result.
    const QColor border = mix(mix(colours.rim, colours.text_muted, hover), colours.accent, focus);
    draw_box(ui, place,
             {.fill = field.enabled ? colours.control_bg : colours.surface_sunken,
              .border = field.error ? colours.danger : border,
              .border_width = field.error ? 1.5 : 1 + focus / 2});
    if (!dark_mode())
        draw_box(ui, {place.left() + 7, place.top() + 1, place.width() - 14, 1},
                 {.fill = QColor(0, 0, 0, int((1 - focus / 2) * 8)), .radius = 0});
    draw_icon(ui, {place.left() + 12, place.center().y() - 8, 16, 16}, field.icon,
              field.error ? colours.danger
              : focus > 0 ? colours.accent
                          : colours.text_muted);
}

bool trailing_button(Ui& ui, const TextField& field, const QRectF& place) {
    const std::string name = std::string(field.name) + "-button";
    // The button ends 10 before the right edge and starts 38 before it. text_field ends the text
    // 40 before that edge, which leaves 2 between them.
    const QRectF area(place.right() - 10 - 28, place.center().y() - 14, 28, 28);
    const Response response = ui.interact(name, area,
                                          {.role = QAccessible::Button,
                                           .label = field.button_hint.shown(),
                                           .name = QString::fromStdString(name),
                                           .hint = field.button_hint.shown(),
                                           .enabled = field.enabled});
    const double hover = ui.animate(response.id, "hover", response.hovered || response.focused);
    draw_box(ui, area, {.fill = faded(palette().hover_bg, hover)});
    draw_icon(ui, in_middle(area, {16, 16}), field.button, mix(palette().text_muted, palette().text_strong, hover));
    return response.clicked;
}

}  // namespace

TextFieldResponse text_field(Ui& ui, std::string& text, const TextField& field) {
    const QRectF place = ui.take({field.width > 0 ? field.width : ui.width(), field.height});
    // 36 is the 12 before the icon, its 16, and 8 of gap; the icon's place is set in draw_field,
    // so change them together.
    const double left = field.icon == Icon::none ? 10 : 36, right = field.button == Icon::none ? 10 : 40;
    const Font font{field.points};
    const QRectF inner = field.lines ? place.adjusted(12, 8, -12, -8) : place.adjusted(left, 2, -right, -2);
    const Id id = ui.id(field.name);
    Edit& edit = place_edit(ui, id, inner, field.lines, field.enabled, font,
                            field.enabled ? palette().text_strong : palette().text_hint);
    if (edit.line) {
        if (edit.line->maxLength() != field.limit) edit.line->setMaxLength(field.limit);  // forgets what is marked
        edit.line->setEchoMode(field.secret ? QLineEdit::Password : QLineEdit::Normal);
        describe(*edit.line, field);
    } else {
        describe(*edit.lines, field);
    }

    const Response pointer = ui.interact(field.name, place,
                                         {.role = QAccessible::EditableText,
                                          .label = edit.widget()->accessibleName(),
                                          .name = to_qt(field.name),
                                          .enabled = field.enabled,
                                          .edit = edit.widget()});
    TextFieldResponse response{.changed = agree(edit, text, field.limit), .focused = edit.widget()->hasFocus()};
    // Taking the flag also clears it, so one press of Enter is reported in one frame.
    response.submitted = std::exchange(edit.submitted, false);
    if (response.submitted) ui.window.repaint_after(0);  // shows what came of it
    // The exchange stands first so that it runs in each frame and stores the present focus. `left`
    // is true just in the frame where the stored value was true and the new one is false.
    response.left = std::exchange(ui.window.memory<bool>(id_of(id, "focused")), response.focused) && !response.focused;

    bool& marked = ui.window.memory<bool>(id_of(id, "marked"));  // a wrong text is typed over at once
    // Marks the text when the error first shows, not in each frame after it, or typing would keep
    // replacing itself. Once the error ends or the text is empty, `marked` falls back to false and
    // the next error marks again.
    if (field.error && !marked && !text.empty() && edit.line) edit.line->selectAll();
    marked = field.error && !text.empty();

    const bool hovered = field.enabled && (pointer.hovered || edit.widget()->underMouse());
    draw_field(ui, field, place, ui.animate(id, "hover", hovered), ui.animate(id, "focus", response.focused));
    if (field.button != Icon::none) response.button_clicked = trailing_button(ui, field, place);
    // The click went to the button; this hands the keyboard back to the field, so typing can go
    // on.
    if (response.button_clicked) ui.window.focus(id);
    return response;
}

}  // namespace qz::ui
