/*
 * Draws switches, check boxes, radio buttons, segmented choices and drop-downs, and reports what
 * was clicked in the current frame. A control takes its place from the layout, passes it to
 * interact and paints itself from the response and from animated values. What is on or selected
 * comes from the caller: a click is only reported, so the caller has to store the new value and
 * pass it in the next time. A drop-down also keeps state between frames, namely whether its list
 * is open and which row is marked.
 */
#include "ui/rows.h"

#include <algorithm>
#include <cmath>

#include "ui/paint.h"
#include "ui/panels.h"

namespace qz::ui {
namespace {

// Of what is ticked or switched on; `hover` is how far the pointer has got there.
QColor accent(double hover) {
    // The light theme has a hover colour of its own in the palette. The dark one starts from a
    // fixed blue and goes at most 35 percent of the way to the second colour.
    if (!dark_mode()) return mix(palette().accent, palette().accent_hover, hover);
    const QColor blue(37, 99, 235);
    return mix(blue, mix(blue, {187, 130, 246}, 0.35), hover);
}

struct Mark {
    Text text, about = {};
    bool on = false, enabled = true, round = false;
    // text_at is where the text starts, counted from the left of the row: the mark takes 18, which
    // leaves a gap of 10.
    double points = 14, text_at = 28;
    QSizeF row;  // what it takes
};

// Draws both check boxes and radio buttons; callers differ in the size of the row they ask for and
// in where the text starts. The whole row can be clicked, not just the mark.
bool marked_row(Ui& ui, const Mark& mark) {
    const Palette& colours = palette();
    const QRectF row = ui.take(mark.row);
    const Response response = ui.interact(mark.text.source(), row,
                                          {.role = mark.round ? QAccessible::RadioButton : QAccessible::CheckBox,
                                           .label = mark.text.shown(),
                                           .about = mark.about.shown(),
                                           .name = mark.text.shown(),
                                           .enabled = mark.enabled,
                                           .checked = mark.on});
    const double strength = mark.enabled ? 1 : 0.5;
    // Keyboard focus lights the mark up just as the pointer does.
    const double hover = ui.animate(response.id, "hover", response.hovered || response.focused);
    const double on = ui.animate(response.id, "on", mark.on);
    const QColor rim = mix(colours.rim, colours.text_muted, hover);
    // Rounded down to a whole point, so a row of odd height doesn't put the box on a half: in a
    // row 33 high it starts at 7, not 7.5.
    const QRectF box(row.left(), std::floor(row.center().y() - 9), 18, 18);
    const QPointF middle = box.center();
    if (mark.round) {
        // Taking 0.75 off both sides of 18 leaves 16.5, and a radius of half that, 8.25, turns the
        // box into a circle. The dot inside grows from the middle to a radius of 4.5 as the mark
        // comes on.
        draw_box(ui, box.adjusted(0.75, 0.75, -0.75, -0.75),
                 {.fill = colours.control_bg,
                  .border = faded(mix(rim, accent(hover), on), strength),
                  .border_width = 1.5,
                  .radius = 8.25});
        ui.painter().setPen(Qt::NoPen);
        ui.painter().setBrush(faded(accent(hover), strength));
        if (on > 0) ui.painter().drawEllipse(middle, 4.5 * on, 4.5 * on);
    } else {
        // The rim blends into the fill as the mark comes on, so a fully ticked box shows no
        // separate border.
        const QColor fill = faded(mix(colours.control_bg, accent(hover), on), strength);
        draw_box(ui, box, {.fill = fill, .border = mix(rim, fill, on), .border_width = 1.5, .radius = 4});
        const QPointF tick[]{middle + QPointF(-4.5, 0.2), middle + QPointF(-1.3, 3.4), middle + QPointF(4.6, -3.2)};
        ui.painter().setPen(QPen(faded(Qt::white, on), 2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        if (on > 0) ui.painter().drawPolyline(tick, 3);
    }
    draw_focus(ui, response, box, mark.round ? 9 : 4);
    write(ui, mark.text.shown(), {mark.points},
          {row.left() + mark.text_at, row.top(), row.width() - mark.text_at, row.height()},
          mark.enabled ? colours.text_body : colours.text_hint, Qt::AlignVCenter);
    if (response.hovered) ui.point_hand();
    return response.clicked;
}

bool wide_row(Ui& ui, const Text& about, const Text& text, bool on, bool enabled, bool round) {
    // The 28 is the default text_at of Mark; the two must agree, or the text is measured for
    // another width than it is written in. At least 40 are assumed, however narrow the place. A
    // measured height of 18 gives a row of 32, the minimum, and 36 gives 46.
    const double height = measure(ui, text.shown(), {14}, std::max(ui.width() - 28, 40.0)).height();
    return marked_row(ui, {.text = text,
                           .about = about,
                           .on = on,
                           .enabled = enabled,
                           .round = round,
                           .row = {ui.width(), std::max(height + 10, 32.0)}});
}

void draw_switch(Ui& ui, const QRectF& track, double on, double hover, bool enabled) {
    const Palette& colours = palette();
    const QColor off = enabled ? mix(colours.rim, colours.text_muted, hover / 2) : colours.border;
    // A disabled switch that is on keeps some of the accent, so it can still be told from one that
    // is off.
    const QColor full = enabled ? accent(hover) : mix(colours.border, accent(0), 0.45);
    draw_box(ui, track, {.fill = mix(off, full, on), .radius = 11});
    ui.painter().setPen(Qt::NoPen);
    ui.painter().setBrush(dark_mode() ? mix(Qt::black, Qt::white, on) : QColor(Qt::white));
    // The knob's middle stays 11 from either end, half the height of the track. In a track 40 wide
    // it travels 18, from 11 when off to 29 when on, and halfway through the animation it is at
    // 20.
    ui.painter().drawEllipse(QPointF(track.left() + 11 + on * (track.width() - 22), track.center().y()), 8, 8);
}

// Kept by drop_down from one frame to the next; choose_from and list_row change the mark through a
// reference.
struct List {
    bool open = false;
    int marked = 0;  // by the pointer or the arrow keys
};

bool list_row(Ui& ui, const Choice& choice, int index, List& list) {
    const Palette& colours = palette();
    const bool selected = index == choice.selected;
    const QString& label = choice.labels[std::size_t(index)].shown();
    const QRectF place = ui.take({ui.width(), 34});
    const Response response = ui.interact(std::to_string(index), place,
                                          {.role = QAccessible::ListItem,
                                           .label = label,
                                           .name = to_qt(choice.name) + QString::number(index),
                                           .checked = selected});
    // The pointer moves the mark only in frames in which it has moved itself. Otherwise a pointer
    // resting on the list would take the mark back as soon as an arrow key had moved it.
    const bool pointed = std::ranges::count(ui.window.events, Event::Kind::move, &Event::kind) > 0;
    if (response.hovered && pointed) list.marked = index;
    if (list.marked == index) {
        draw_box(ui, place, {.fill = colours.hover_bg});
        ui.window.pointed_at = response.id;
    }
    const QColor colour = selected ? colours.accent_text : colours.text_secondary;
    // The 28 points kept free on the right hold the check mark: it is 14 wide and has 7 on either
    // side.
    write(ui, label, {14}, place.adjusted(10, 0, -28, 0), colour, Qt::AlignVCenter);
    if (selected) draw_icon(ui, {place.right() - 21, place.center().y() - 7, 14, 14}, Icon::check, colour);
    return response.clicked;
}

// The list of a drop-down, below its box, or above where there is more room.
std::optional<int> choose_from(Ui& ui, const Choice& choice, List& list, const QRectF& box) {
    const int count = int(choice.labels.size());
    // Down goes one row on and Up one back, stopping at the ends: with three rows, Down on row 2
    // stays at 2. The inner max keeps the upper bound at 0 for an empty list, since std::clamp
    // needs bounds in order.
    list.marked =
        std::clamp(list.marked + ui.take_key(Qt::Key_Down) - ui.take_key(Qt::Key_Up), 0, std::max(count - 1, 0));
    constexpr double edge = 12;  // room for the shadow
    // Rows are 34 high and the frame's margins add 4 above and below. Three rows make 110; more
    // than eight stay at 280 and scroll.
    const double height = 34.0 * std::min(count, 8) + 8;
    // The box counts from its layer, so the layer's own position is added before comparing with
    // the window.
    const double top = QPointF(ui.layer().pos()).y() / ui.window.zoom;
    // In a window 600 high, a box from 464 to 500 with three rows would need 500 + 4 + 110 = 614,
    // so the list goes above and starts at 464 - 4 - 110 = 350.
    const bool below = top + box.bottom() + 4 + height <= ui.window.height() / ui.window.zoom;
    const QRectF card(box.left(), below ? box.bottom() + 4 : box.top() - 4 - height, box.width(), height);
    std::optional<int> chosen;
    // The layer is larger than the card by the edge on all sides, as a shadow would be cut off at
    // its border. The two spaces inside move the frame back onto the card.
    ui.over(std::string(choice.name) + " rows", card.adjusted(-edge, -edge, edge, edge), [&] {
        ui.space(edge);
        ui.row([&] {
            ui.space(edge);
            ui.frame({.fill = palette().surface,
                      .border = palette().border,
                      .margin = {4, 4, 4, 4},
                      .shadow = {.colour = QColor(0, 0, 0, dark_mode() ? 110 : 40), .down = 4, .blur = 12},
                      .width = card.width()},
                     [&] {
                         // The 8 are the frame's margins again, so the rows get exactly the height
                         // counted for them.
                         ui.scroll({.name = "rows", .height = height - 8}, [&] {
                             // With gaps between them, the rows would no longer fit the height of
                             // 34 each.
                             ui.gap = 0;
                             for (int index = 0; index < count; ++index)
                                 if (list_row(ui, choice, index, list)) chosen = index;
                         });
                     });
        });
    });
    return chosen;
}

}  // namespace

bool toggle_row(Ui& ui, const Toggle& toggle) {
    const Palette& colours = palette();
    const Font title_font{14, Weight::medium}, hint_font{12.5};
    // Keeps 60 free on the right: 40 for the track and 20 between it and the text.
    const double width = std::max(40.0, ui.width() - 60);
    const QSizeF title = measure(ui, toggle.title.shown(), title_font, width);
    const QSizeF hint = toggle.hint.empty() ? QSizeF(0, 0) : measure(ui, toggle.hint.shown(), hint_font, width);
    // A title 18 high with a hint of 16 takes 18 + 4 + 16 + 8 = 46. Without a hint, 18 + 4 stays
    // below the minimum of 24, so the row takes 32.
    const QRectF row = ui.take({ui.width(), std::max(24.0, title.height() + 4 + hint.height()) + 8});
    // The title identifies the row when no name is given.
    const std::string_view source = toggle.name.empty() ? toggle.title.source() : toggle.name;
    const Response response = ui.interact(source, row,
                                          {.role = QAccessible::CheckBox,
                                           .label = toggle.title.shown(),
                                           .name = toggle.name.empty() ? toggle.title.shown() : to_qt(toggle.name),
                                           .enabled = toggle.enabled,
                                           .checked = toggle.on});
    write(ui, toggle.title.shown(), title_font, {row.left(), row.top(), width, title.height()},
          toggle.enabled ? colours.text_strong : colours.text_hint);
    write(ui, toggle.hint.shown(), hint_font, {row.left(), row.top() + title.height() + 4, width, hint.height()},
          toggle.enabled ? colours.text_muted : colours.text_hint);
    const QRectF track(row.right() - 40, row.top() + 1, 40, 22);
    draw_switch(ui, track, ui.animate(response.id, "on", toggle.on), ui.animate(response.id, "hover", response.hovered),
                toggle.enabled);
    draw_focus(ui, response, track, 11);
    if (response.hovered) ui.point_hand();
    return response.clicked;
}

bool auto_update_row(Ui& ui, bool on, bool enabled) {
    return toggle_row(ui, {.title = "Автоматическое обновление",
                           .hint = "С 23:00 до 05:00, по местному времени, когда нет активных сеансов",
                           .on = on,
                           .enabled = enabled});
}

bool check_row(Ui& ui, const Text& text, bool on, bool enabled) { return wide_row(ui, {}, text, on, enabled, false); }
bool radio_row(Ui& ui, const Text& about, const Text& text, bool selected, bool enabled) {
    return wide_row(ui, about, text, selected, enabled, true);
}

bool check_box(Ui& ui, const Text& text, bool on, bool enabled) {
    // Unlike wide_row, this takes only the width that its text needs, so something else can stand
    // beside it. The 26 must match text_at below: 18 for the box and a gap of 8.
    const QSizeF size = measure(ui, text.shown(), {13}, std::max(ui.width() - 26, 40.0));
    return marked_row(ui, {.text = text,
                           .on = on,
                           .enabled = enabled,
                           .points = 13,
                           .text_at = 26,
                           .row = {size.width() + 26, std::max(24.0, size.height() + 6)}});
}

std::optional<int> segmented_choice(Ui& ui, const Choice& choice) {
    const Palette& colours = palette();
    const bool dark = dark_mode();
    const QRectF row = ui.take({choice.width > 0 ? choice.width : ui.width(), 34});
    draw_box(ui, row,
             {.fill = dark ? colours.control_bg : QColor(241, 245, 249), .border = colours.border, .radius = 8});
    // All segments are equally wide, whatever their labels: 300 for three gives 100 each, the
    // second starting at 100.
    const double width = row.width() / double(choice.labels.size());
    std::optional<int> chosen;
    for (int index = 0; index < int(choice.labels.size()); ++index) {
        const QString& label = choice.labels[std::size_t(index)].shown();
        const QRectF place(row.left() + index * width, row.top(), width, row.height());
        // The index makes each segment an item of its own: a choice named "mode" has "mode0",
        // "mode1" and so on.
        const std::string name = std::string(choice.name) + std::to_string(index);
        const bool selected = index == choice.selected;
        const Response response = ui.interact(name, place,
                                              {.role = QAccessible::RadioButton,
                                               .label = label,
                                               .about = choice.about.shown(),
                                               .name = QString::fromStdString(name),
                                               .hint = choice.hint.shown(),
                                               .enabled = choice.enabled,
                                               .checked = selected});
        // A click on the segment already selected is reported too, so callers must cope with
        // getting the same index again.
        if (response.clicked) chosen = index;
        if (selected)
            draw_box(ui, place.adjusted(3, 3, -3, -3),
                     {.fill = dark ? colours.hover_bg : QColor(Qt::white), .border = colours.border});
        draw_focus(ui, response, place.adjusted(4, 4, -4, -4), 5);
        const QColor colour = selected           ? colours.text_strong
                              : response.hovered ? colours.text_secondary
                                                 : colours.text_muted;
        write(ui, label, {13, Weight::medium}, place, choice.enabled ? colour : faded(colour, 0.5), Qt::AlignCenter);
        if (response.hovered) ui.point_hand();
    }
    return chosen;
}

std::optional<int> drop_down(Ui& ui, const Choice& choice) {
    const Palette& colours = palette();
    // The state is found by the name of the choice, so drop-downs shown together need different
    // names.
    List& list = ui.keep<List>(std::string(choice.name) + " list");
    // With the list open, Return picks the marked row. With it closed the key isn't asked for
    // here, so it is left for interact, which can open the list.
    const bool entered = list.open && ui.take_key(Qt::Key_Return);  // before the box takes it
    // A selection outside the labels, such as -1, leaves the box empty.
    const QString shown = choice.selected >= 0 && choice.selected < int(choice.labels.size())
                              ? choice.labels[std::size_t(choice.selected)].shown()
                              : QString();
    const QRectF box = ui.take({choice.width > 0 ? choice.width : ui.width(), 36});
    const Response response = ui.interact(choice.name, box,
                                          {.role = QAccessible::ComboBox,
                                           .label = shown,
                                           .about = choice.about.shown(),
                                           .name = to_qt(choice.name),
                                           .hint = choice.hint.shown(),
                                           .enabled = choice.enabled});
    const double hover = ui.animate(response.id, "hover", response.hovered || list.open);
    const double focus = ui.animate(response.id, "focus", response.focused);
    draw_box(ui, box,
             {.fill = choice.enabled ? mix(colours.surface, colours.hover_bg, hover) : colours.disabled_bg,
              .border = mix(mix(colours.rim, colours.text_muted, hover), colours.accent, focus),
              .border_width = 1 + focus / 2});
    const QColor text =
        choice.enabled ? mix(colours.text_secondary, colours.text_strong, hover) : colours.disabled_text;
    write(ui, shown, {14}, box.adjusted(14, 0, -34, 0), text, Qt::AlignVCenter);
    draw_icon(ui, in_middle({box.right() - 34, box.top(), 34, box.height()}, {13, 13}), Icon::chevron_down, text);

    // A click on the box opens or closes the list. The mark starts on the selected row, or on the
    // first when the selection is negative.
    if (response.clicked) list = {.open = !list.open, .marked = std::max(choice.selected, 0)};
    // A drop-down that gets disabled while open closes, and stays closed when it is enabled again.
    list.open = list.open && choice.enabled;
    if (!list.open) return std::nullopt;
    // After Return the choice is already known, so the list isn't drawn any more in this frame.
    const auto chosen = entered ? std::optional(list.marked) : choose_from(ui, choice, list, box);
    // Presses in the list belong to the list's own layer and don't count here. Those on the box
    // are left out as well: closing on the press would let the click that follows open the list
    // again.
    const bool elsewhere = std::ranges::any_of(ui.window.events, [&](const Event& event) {
        return event.kind == Event::Kind::press && event.layer == &ui.layer() && !box.contains(event.at);
    });
    // Reached only with an open list, so a closed drop-down leaves Escape to the dialog around it.
    if (chosen || elsewhere || ui.take_key(Qt::Key_Escape)) {
        list.open = false;
        // The box, and mostly the list too, was painted as open in this frame, so another one is
        // needed to show it closed.
        ui.window.repaint_after(0);
    }
    return chosen;
}

std::optional<text::Language> language_choice(Ui& ui, text::Language now) {
    // The labels must stand in the order of the enum's values, because the index is cast to a
    // Language and back.
    const Choice choice{.name = "language",
                        .about = "Язык интерфейса",
                        .labels = {as_is("Русский"), filled("{} · Beta", "English")},
                        .selected = int(now),
                        .width = 190};
    const auto chosen = drop_down(ui, choice);
    // Picking the current language counts as no choice: with now at 0, row 1 returns Language(1)
    // and row 0 returns nothing.
    return chosen && *chosen != int(now) ? std::optional(text::Language(*chosen)) : std::nullopt;
}

}  // namespace qz::ui
