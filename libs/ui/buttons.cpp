/*
 * Draws buttons and reports clicks in the frame in which they happen. button measures its content,
 * takes a place, registers it with interact, and then paints from the answer: hover and press
 * progress go through look_of, which gives the colours for the kind. copy_button builds on it,
 * adding the clipboard and a notice that fades, and own_number_line puts a copy button behind a
 * label. Nothing is kept here between frames except the clipboard object; animations and the time
 * of the last copy live in the Ui.
 */
#include "ui/buttons.h"

#include <algorithm>

#include "display/clipboard.h"
#include "ui/labels.h"
#include "ui/paint.h"
#include "ui/status.h"

namespace qz::ui {
namespace {

struct Look {
    QColor fill, border, text;
};

// `hover` and `down`: how far the pointer has got there, 0 to 1.
Look look_of(const Button& button, double hover, double down) {
    // Hover is mixed in first and the press over it, so a button held down fully shows its pressed
    // colour however far the hover has got. Kinds that leave `down` out look the same pressed as
    // hovered.
    const Palette& colours = palette();
    const bool dark = dark_mode();
    const QColor none(0, 0, 0, 0), white(255, 255, 255);
    switch (button.kind) {
        case ButtonKind::primary:
            if (dark) return {mix(mix({37, 99, 235}, {29, 78, 216}, hover), {30, 64, 175}, down), none, white};
            return {mix(mix(colours.accent, colours.accent_hover, hover), colours.accent_pressed, down), none, white};
        case ButtonKind::secondary:
            return {mix(mix(colours.surface, colours.hover_bg, hover), colours.surface_sunken, down),
                    mix(colours.border, colours.border_strong, hover),
                    mix(colours.text_secondary, colours.text_strong, hover)};
        case ButtonKind::quiet:
            return {mix(mix(none, colours.hover_bg, hover), colours.surface_sunken, down), none,
                    mix(colours.text_secondary, colours.text_strong, hover)};
        case ButtonKind::danger:
            if (dark) return {mix(mix({220, 38, 38}, {185, 28, 28}, hover), {153, 27, 27}, down), none, white};
            return {mix(colours.danger, colours.danger_hover, hover), none, white};
        case ButtonKind::danger_outline:
            return {mix(colours.surface, colours.danger_soft, hover),
                    mix(colours.border, faded(colours.danger, 0.45), hover), colours.danger};
        // The braces are needed: without them, later cases would jump past the initialisation of
        // `fill`, which C++ forbids.
        case ButtonKind::danger_soft: {
            const QColor fill = mix(colours.danger_soft, dark ? QColor(185, 28, 28) : colours.danger, hover);
            // Filling and border share a colour, so no outline shows.
            return {fill, fill, mix(colours.danger, white, hover)};
        }
        case ButtonKind::neutral_soft: {
            const QColor text = colours.text_strong;
            if (dark)
                return {mix(colours.hover_bg, colours.surface, hover / 2),
                        mix(faded(text, 0.3), faded(text, 0.45), hover), text};
            return {mix(colours.hover_bg, colours.border_strong, 0.6 * hover),
                    mix(faded(text, 0.24), faded(text, 0.4), hover), text};
        }
        case ButtonKind::toggle:
            if (button.on)
                return {mix(colours.accent_soft, colours.hover_bg, hover / 2), faded(colours.accent, 0.6),
                        colours.accent_text};
            break;
        case ButtonKind::toggle_warning:
            if (button.on)
                return {mix(colours.warning_soft, colours.hover_bg, hover / 2), faded(colours.warning, 0.6),
                        colours.warning};
            break;
        case ButtonKind::link:
            return {none, none, mix(colours.accent_text, colours.text_strong, hover)};
    }
    // Toggles that are off leave the switch and end here, both kinds looking alike.
    return {mix(none, colours.hover_bg, hover), none, mix(colours.text_body, colours.text_secondary, hover)};
}

// Takes no hover or press, so a disabled button stays still under the pointer. Links and toggles
// get no box even here.
Look disabled_look(ButtonKind kind) {
    const Palette& colours = palette();
    const QColor none(0, 0, 0, 0);
    if (kind == ButtonKind::link) return {none, none, colours.disabled_text};
    if (kind == ButtonKind::toggle || kind == ButtonKind::toggle_warning)
        return {none, none, faded(colours.text_muted, 0.6)};
    return {colours.disabled_bg, colours.border, colours.disabled_text};
}

void draw_raised(Ui& ui, const QRectF& place, const QColor& fill, double hover, double down) {
    // The shadow's alpha is 30 at rest, about 39 under the pointer and 0 when held down, so the
    // button seems to sink.
    const int shade = int(std::clamp((hover * 0.3 + 1) * (1 - down) * 30, 0.0, 255.0));
    draw_box(ui, place.translated(0, 1), {.fill = QColor(0, 0, 0, shade)});
    // Painted over the shadow, which is moved down by one, so only its lower edge shows.
    draw_box(ui, place, {.fill = fill, .border = mix(fill, Qt::black, 0.16)});
    if (down < 1)
        draw_box(ui, {place.left() + 7, place.top() + 1, place.width() - 14, 1},
                 {.fill = QColor(255, 255, 255, dark_mode() ? 22 : 38), .radius = 0});
}

}  // namespace

bool button(Ui& ui, const Button& button) {
    const bool link = button.kind == ButtonKind::link,
               strong = button.kind == ButtonKind::primary || button.kind == ButtonKind::danger;
    const bool alone = button.text.empty(), has_icon = button.icon != Icon::none;
    // Zero points, the default, means that the kind chooses.
    const Font font = button.font.points > 0 ? button.font : Font{14, strong ? Weight::bold : Weight::medium};
    const double icon = has_icon ? (button.height <= 30 ? 14 : 16) : 0;
    const QSizeF text = alone ? QSizeF(0, 0) : measure(ui, button.text.shown(), font);
    // Text 60 wide with an icon of 16 makes 60 + 16 + 8 = 84, and 116 with the padding. An icon
    // alone has neither gap nor padding, but is at least as wide as it is high, so by default it
    // is a square of 40.
    const double content = text.width() + icon + (has_icon && !alone ? 8 : 0);
    const double padding = alone || link ? 0 : 32;
    const QRectF place =
        ui.take({std::max({button.width, content + padding, alone ? button.height : 0}), button.height});

    const QString& label = alone ? button.hint.shown() : button.text.shown();
    // What interact knows the button by: its name, else the hint of an icon alone, else the text.
    // An icon without text needs one of the first two.
    const std::string_view source = !button.name.empty() ? button.name
                                    : alone              ? button.hint.source()
                                                         : button.text.source();
    // The label falls back to `source`, so that a screen reader isn't left with an empty one while
    // there is a name.
    const Response response = ui.interact(source, place,
                                          {.role = link ? QAccessible::Link : QAccessible::Button,
                                           .label = label.isEmpty() ? to_qt(source) : label,
                                           .name = button.name.empty() ? label : to_qt(button.name),
                                           .hint = button.hint.shown(),
                                           .enabled = button.enabled,
                                           .checked = button.on});
    const double hover = ui.animate(response.id, "hover", response.hovered),
                 down = ui.animate(response.id, "down", response.down);
    const Look look = button.enabled ? look_of(button, hover, down) : disabled_look(button.kind);
    if (button.enabled && strong)
        draw_raised(ui, place, look.fill, hover, down);
    else
        draw_box(ui, place, {.fill = look.fill, .border = look.border});
    draw_focus(ui, response, place, 6, strong ? look.fill : palette().accent);

    // A link starts at the left edge, in line with text above it; others centre icon and text
    // together. The text is then placed from the right end of that content, which leaves the gap
    // after the icon.
    const double left = link ? place.left() : place.left() + (place.width() - content) / 2;
    draw_icon(ui, {left, place.center().y() - icon / 2, icon, icon}, button.icon,
              button.enabled ? look.text : mix(look.text, look.fill, 0.45));
    if (!alone)
        write(ui, button.text.shown(), font, {left + content - text.width(), place.top(), text.width(), place.height()},
              look.text, Qt::AlignVCenter);
    const bool hand = link || button.kind == ButtonKind::quiet || button.kind == ButtonKind::toggle;
    if (response.hovered && hand) ui.point_hand();
    return response.clicked;
}

bool copy_text(std::string_view text) {
    // One object for all calls, made at the first and kept until the program ends.
    static platform::Clipboard clipboard;
    const auto written = clipboard.write({.text = std::string(text)}, clipboard.change(), [] { return true; });
    // A write can give no result at all, or one other than `done`; both count as failure.
    return written && *written == platform::Clipboard::Write::done;
}

bool copy_button(Ui& ui, const CopyButton& copy, Status& status) {
    constexpr double seconds = 1.6;
    const std::string name = copy.name.empty() ? "copy" : std::string(copy.name);
    // Starts one full fade in the past, so that a new button doesn't claim to have copied. Buttons
    // without a name all use the key "copy copied", so give neighbours a name each.
    double& copied_at = ui.keep<double>(name + " copied", -seconds);
    const auto fade = fade_progress(copied_at, ui.window.now, seconds);
    const bool clicked = button(ui, {.text = copy.text,
                                     .enabled = copy.enabled,
                                     .icon = fade ? Icon::check : Icon::copy,
                                     .width = copy.width,
                                     .height = copy.height,
                                     .name = copy.name,
                                     .hint = copy.text.empty() ? Text("Копировать") : Text()});
    if (fade) {
        // Frames come at 60 a second only while the notice fades in or out; in between, the window
        // sleeps until the fading out begins.
        ui.window.repaint_after(fade->in < 1 || fade->out < 1 ? 1.0 / 60 : fade->until_out);
        const Text told = "Скопировано";
        const QSizeF size = measure(ui, told.shown(), {12});
        // Relies on the button being the last item registered, so nothing that adds an item may
        // come between it and this line.
        const QRectF place = ui.layer().items.back().rect;
        // Ends flush with the button's right edge but doesn't start left of 0: text 80 wide over a
        // right edge at 50 starts at 0, not -30.
        const QPointF corner(std::max(place.right() - size.width(), 0.0), place.top() - size.height() - 2);
        write(ui, told.shown(), {12}, {corner, size}, faded(palette().success, fade->out * fade->in));
    }
    if (!clicked) return false;
    if (!copy_text(copy.copied)) {
        status.error(ui, "Не удалось скопировать");
        return false;
    }
    // Set only after success, so a failed copy shows its error and no check mark.
    copied_at = ui.window.now;
    return true;
}

bool own_number_line(Ui& ui, std::string_view number, Status& status) {
    const std::string grouped = group_number(number);
    // A number whose grouped form isn't 11 bytes long takes no room at all and returns false.
    if (grouped.size() != 11) return false;
    bool copied = false;
    ui.row([&] {
        label(ui, filled("{}: {}", text::tr("Номер этого ПК"), grouped),
              {.font = {13, Weight::medium}, .colour = palette().text_secondary});
        // `copied` is a view of `grouped`, which outlives the call; the clipboard gets the number
        // as it is shown.
        copied = copy_button(ui, {.copied = grouped, .text = {}, .name = "Копировать номер", .width = 32, .height = 32},
                             status);
    });
    return copied;
}

}  // namespace qz::ui
