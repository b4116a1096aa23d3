/*
 * Draws texts and small signs, from plain labels to the spinner and the rows of names and values.
 * The usual path is to measure the words, take that much room from the Ui, paint into it, and tell
 * screen readers what stands there. Text that can be marked goes to place_reader instead, which
 * does its own painting and telling. Nothing is kept here between frames; movement comes from the
 * window's clock and from ui.animate.
 */
#include "ui/labels.h"

#include <algorithm>

#include "ui/edit.h"
#include "ui/paint.h"

namespace qz::ui {
namespace {

// A text in the room that it needs; where it stands in it is up to the caller.
QRectF take_text(Ui& ui, const QString& text, const Style& style) {
    const double most = style.width > 0 ? std::min(style.width, ui.width()) : ui.width();
    const QSizeF size = measure(ui, text, style.font, most);
    // A left-aligned text without a set width takes just what it measures, so a neighbour in a row
    // can stand close to it. Otherwise it takes the whole width, since centring needs room: 80 of
    // text in 300 takes 80 at the left, but 300 when centred.
    return ui.take({style.alignment & Qt::AlignLeft && style.width <= 0 ? size.width() : most, size.height()});
}

}  // namespace

void label(Ui& ui, const Text& text, const Style& style) {
    // The text is shortened to one unit less than the room, which leaves a little slack before the
    // measuring in take_text would break the line.
    const QString words =
        style.cut ? QFontMetricsF(qt_font(style.font)).elidedText(text.shown(), Qt::ElideRight, ui.width() - 1)
                  : text.shown();
    const QRectF place = take_text(ui, words, style);
    write(ui, words, style.font, place, style.colour, style.alignment);
    // Screen readers get the full text, even where the painted one is cut.
    ui.tell(text.source(), place, QAccessible::StaticText, text.shown());
}

void selectable(Ui& ui, const Text& text, const Style& style) {
    const QRectF place = take_text(ui, text.shown(), style);
    place_reader(ui, text, place, style);
}

void heading(Ui& ui, Icon icon, const Text& title) {
    ui.row([&] {
        // The parameter `icon` hides the function of that name, so the call has to be qualified.
        qz::ui::icon(ui, icon, palette().accent, 20);
        label(ui, title, {.font = {17, Weight::bold}, .colour = palette().text_strong});
    });
}

void section_header(Ui& ui, Icon icon, const Text& title, const Text& subtitle) {
    ui.column(0, [&] {
        ui.gap = 2;
        ui.row([&] {
            ui.gap = 8;
            if (icon != Icon::none) qz::ui::icon(ui, icon);
            label(ui, title, {.font = {15, Weight::medium}, .colour = palette().text_strong});
        });
        if (!subtitle.empty()) label(ui, subtitle, note());
    });
}

void title(Ui& ui, const Text& title, const QColor& colour, const Text& subtitle) {
    ui.column(0, [&] {
        ui.gap = 2;
        label(ui, title, {.font = {14, Weight::medium}, .colour = colour});
        if (!subtitle.empty()) label(ui, subtitle, {.font = {13}});
    });
}

void separator(Ui& ui) { draw_box(ui, ui.take({ui.width(), 1}), {.fill = palette().border, .radius = 0}); }

void icon(Ui& ui, Icon icon, const QColor& colour, double side) { draw_icon(ui, ui.take({side, side}), icon, colour); }

void status_chip(Ui& ui, const Text& text, Tone tone) {
    const Palette& colours = palette();
    const auto [letters, dot] = [&]() -> std::pair<QColor, QColor> {
        switch (tone) {
            case Tone::neutral:
                return {colours.text_muted, colours.neutral_dot};
            case Tone::accent:
                return {colours.accent_text, colours.accent};
            case Tone::warning:
                return {colours.warning, colours.warning};
            case Tone::danger:
                return {colours.danger, colours.danger};
            case Tone::success:
                break;
        }
        // Success leaves the switch and ends here, so the lambda returns a pair for any tone.
        return {colours.success, colours.success};
    }();
    const Font font{13, Weight::medium};
    // The 16 are 14 at the left, where the dot stands, and 2 at the right. However narrow the room
    // is, the words get at least 44 to break in.
    const QSizeF size = measure(ui, text.shown(), font, std::max(ui.width(), 60.0) - 16);
    const QRectF place = ui.take({size.width() + 16, std::max(size.height(), 20.0)});
    const QRectF words(place.left() + 14, place.top() + (place.height() - size.height()) / 2, size.width(),
                       size.height());
    const double line = measure(ui, QStringLiteral("A"), font).height();
    draw_box(ui, {place.left() + 0.5, words.top() + line / 2 - 3.5, 7, 7}, {.fill = dot, .radius = 3.5});
    write(ui, text.shown(), font, words, letters);
    ui.tell(text.source(), place, QAccessible::StaticText, text.shown());
}

void pill(Ui& ui, const Text& text, const QColor& colour, const QColor& fill) {
    const Font font{11.5, Weight::medium};
    const QRectF place = ui.take({measure(ui, text.shown(), font).width() + 12, 20});
    draw_box(ui, place, {.fill = fill, .radius = 4});
    write(ui, text.shown(), font, place, colour, Qt::AlignCenter);
    ui.tell(text.source(), place, QAccessible::StaticText, text.shown());
}

void warning_note(Ui& ui, const Text& text) {
    const Palette& colours = palette();
    ui.frame(
        {.fill = colours.warning_soft, .border = faded(colours.warning, 0.3), .radius = 6, .margin = {12, 8, 12, 8}},
        [&] {
            ui.row([&] {
                icon(ui, Icon::info, colours.warning);
                label(ui, text, {.font = {13}, .colour = colours.warning});
            });
        });
}

void spinner(Ui& ui, double side) {
    constexpr int degree = 16;  // as Qt counts
    const QRectF place = ui.take({side, side});
    ui.painter().setPen(QPen(palette().accent, 2, Qt::SolidLine, Qt::RoundCap));
    ui.painter().setBrush(Qt::NoBrush);
    // One turn for each unit of `now`, clockwise because Qt counts angles the other way. At 2.25
    // the product is 810, which leaves -90 degrees, or -1440 in Qt's sixteenths. The arc covers
    // 270 degrees and leaves a quarter open. The rect is drawn in by 1 because half of the pen's
    // width falls outside it.
    ui.painter().drawArc(place.adjusted(1, 1, -1, -1), -int(ui.window.now * 360) % 360 * degree, 270 * degree);
    // Drawing it asks for the next frame, so it turns for as long as it is shown and costs nothing
    // after that.
    ui.window.repaint_after(0.04);
}

void progress_bar(Ui& ui, double share, const QColor& colour) {
    const QRectF track = ui.take({ui.width(), 4});
    const Id id = ui.tell("progress", track, QAccessible::ProgressBar, QStringLiteral("%1 %").arg(int(share * 100)));
    // The share is clamped before it is animated, so the bar stays within its track.
    const double shown = ui.animate(id, "share", std::clamp(share, 0.0, 1.0), 0.25);
    draw_box(ui, track, {.fill = palette().border, .radius = 2});
    // At least 4 wide, twice the corner radius, so even a share of 0 shows a round dot.
    draw_box(ui, {track.topLeft(), QSizeF(std::max(4.0, shown * track.width()), 4)}, {.fill = colour, .radius = 2});
}

void value_row(Ui& ui, const Value& value) {
    const Palette& colours = palette();
    // The names' column is 42 % of the row but not under 150: a row of 500 gives it 210 and leaves
    // the value 500 - 210 - 12 = 278, while a row of 300 gives it 150 instead of 126.
    const double whole = ui.width(), names = std::max(150.0, 0.42 * whole);
    const Font name_font{13.5}, value_font{13.5, Weight::medium};
    // The 24 are the margin of 12 at the left and a gap of 12 before the value.
    const QSizeF name = measure(ui, value.name.shown(), name_font, std::max(60.0, names - 24));
    const QSizeF size = measure(ui, value.value.shown(), value_font, std::max(40.0, whole - names - 12));
    // Both texts may wrap, so the row grows with the taller one, with 14 to spare; value.height is
    // only the least it gets.
    const QRectF row = ui.take({whole, std::max({value.height, name.height() + 14, size.height() + 14})});
    if (value.separator) draw_box(ui, {row.topLeft(), QSizeF(whole, 1)}, {.fill = colours.border, .radius = 0});
    const QRectF left(row.left() + 12, row.top(), name.width(), row.height());
    const QRectF right(row.left() + names, row.top(), whole - names - 12, row.height());
    write(ui, value.name.shown(), name_font, left, colours.text_muted, Qt::AlignVCenter);
    ui.tell(value.name.source(), left, QAccessible::StaticText, value.name.shown());
    // Returns early because place_reader also tells the value; going on would paint and tell it
    // twice.
    if (value.selectable)
        return place_reader(ui, value.value, right, {.font = value_font, .colour = colours.text_strong});
    write(ui, value.value.shown(), value_font, right, colours.text_strong, Qt::AlignVCenter);
    ui.tell(value.value.source(), right, QAccessible::StaticText, value.value.shown());
}

std::string group_number(std::string_view number) {
    std::string digits;
    std::ranges::copy_if(number, std::back_inserter(digits),
                         [](char letter) { return letter >= '0' && letter <= '9'; });
    // "123-456-789" becomes "123 456 789". Any other count of digits comes back without spaces:
    // "12 34" gives "1234", and a text without digits gives an empty string.
    return digits.size() == 9 ? digits.substr(0, 3) + " " + digits.substr(3, 3) + " " + digits.substr(6) : digits;
}

void number_display(Ui& ui, std::string_view number) {
    const std::string grouped = group_number(number);
    // Nine digits and the two spaces make 11.
    const bool known = grouped.size() == 11;
    const Font font{30, Weight::bold, !known};
    const QColor colour = known ? palette().text_strong : faded(palette().text_muted, 46 / 255.0);
    const QString shown = QString::fromStdString(known ? grouped : "000 000 000");
    // Starts with the two gaps, then adds the three groups: groups 50 wide give 170.4. The gaps
    // are set by hand, not by the font's space, so the loop below must step by the same 10.2.
    double width = 2 * 10.2;
    for (const QString& digits : shown.split(u' ')) width += measure(ui, digits, font).width();
    QRectF place = ui.take({width, measure(ui, shown, font).height()});
    // The grey zeros only hold the place, so screen readers get an empty value instead of them.
    ui.tell("number", place, QAccessible::StaticText, known ? shown : QString());
    for (const QString& digits : shown.split(u' ')) {
        place.setWidth(measure(ui, digits, font).width());
        write(ui, digits, font, place, colour);
        place.moveLeft(place.right() + 10.2);
    }
}

}  // namespace qz::ui
