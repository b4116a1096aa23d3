/*
 * Shows content that may be taller than its place and moves it by wheel, keys, keyboard focus and
 * a bar. The content is drawn first, with the offset kept from before; then its height is learnt,
 * the steps after it change the offset for the next drawing, and a changed state marks the frame
 * as unsettled. An area nested in the content runs before those steps, so it gets wheel and keys
 * ahead of the one around it. The offset may leave its range on the way and is clamped at the end.
 */
#include <algorithm>
#include <cmath>
#include <span>

#include "ui/paint.h"

namespace qz::ui {

// Where things stand is known only when they are drawn: what moves here shows when the frame is drawn anew.
struct Ui::Scrolled {
    double offset = 0, height = 0;  // of the content
    double view = 0;                // height that can be seen
    double grabbed = 0;             // the offset when the bar was pressed
    Id shown = 0;                   // the last thing with the keyboard that was moved into view
    bool only_text = false;         // nothing in it takes the keyboard
    std::string about;

    // How far it can scroll; 0 when everything fits.
    double hidden() const { return std::max(height - view, 0.0); }
    bool operator==(const Scrolled&) const = default;
};

void Ui::scroll(const Scroll& scroll, const Content& content) {
    const Id id = id_of(on_.scope, scroll.name);
    Scrolled& state = window.memory<Scrolled>(id);
    // Other content under the same name starts at its top again.
    if (state.about != scroll.about) {
        state.about = scroll.about;
        state.offset = 0;
    }
    // An area that shrinks takes the height its content had last time, so none in its first
    // drawing. `most`, not the height taken, later becomes state.view, so content shorter than
    // `most` hides nothing.
    const double most = scroll.height > 0 ? scroll.height : height();
    const QRectF view = take({width(), scroll.shrinks ? std::min(most, state.height) : most});
    // Text alone has nothing to hold the keyboard, so the area gets an item for it. It must be
    // added before first_item is counted: follow_keys looks for it right in front of that.
    if (state.only_text && state.hidden() > 0) {
        const Id text =
            tell(std::string(scroll.name) + " text", view, QAccessible::Pane, Text("Прокручивается стрелками").shown());
        draw_focus(*this, {.id = text, .focused = window.focused == text}, view, 4);
    }
    const std::size_t first_item = on_.layer->items.size();

    const Sheet around = on_;
    on_.scrolled |= state.hidden() > 0;
    on_.scope = id;
    // What can be hit ends at the view; only the painting below reaches 6 further at the sides.
    on_.clip &= view;
    on_.painter->save();
    on_.painter->setClipRect(view.adjusted(-6, 0, 6, 0), Qt::IntersectClip);  // with the shadows of cards
    const QPointF top(view.left(), view.top() - std::round(state.offset));
    // Height without a real limit, so that `used` tells how tall the content is and not how much
    // fitted.
    const Flow inside = within({.room = {top, QSizeF(view.width(), 1e6)}}, content);
    if (scroll.shade.isValid()) {
        const QColor none = qz::ui::faded(scroll.shade, 0);
        const QRectF band(view.left() - 6, view.top(), view.width() + 12, 18);
        if (state.offset > 1) draw_fade(*this, band, scroll.shade, none);
        if (state.hidden() - state.offset > 1)
            draw_fade(*this, band.translated(0, view.height() - band.height()), none, scroll.shade);
    }
    on_.painter->restore();
    on_ = around;

    // Taken after the drawing: whatever differs from it later isn't in the picture yet.
    const Scrolled before = state;
    // Judged by the old height. At 700 of 700 hidden, 50 more of content move the offset to 750;
    // somebody who has scrolled up stays there. A new area hides 0 at offset 0, so it counts as at
    // its end.
    const bool at_end = state.offset >= state.hidden() - 1;
    state.height = inside.used.height();
    state.view = most;
    if (scroll.newest_last && at_end) state.offset = state.hidden();
    state.only_text = std::ranges::none_of(std::span(on_.layer->items).subspan(first_item), &Item::takes_focus);
    follow_wheel(state, view);
    follow_keys(state, first_item);
    follow_focus(state, view, first_item);
    // The bar divides by the hidden height, so it needs some.
    if (state.hidden() > 0) scroll_bar(state, view, std::string(scroll.name) + " bar");
    state.offset = std::clamp(state.offset, 0.0, state.hidden());
    if (state != before) window.settled_ = false;
}

// Shares the height with what stands below. With 500 to share, a gap of 8 and 60 needed below, the
// area gets 432; it keeps at least 60 even if `below` is then pushed out.
void Ui::scroll(Scroll scroll, const Content& content, const Content& below) {
    Layer::Measure known;
    const auto measured = measure(known);
    const double room = std::max(height() - gap - known.size.height(), 60.0);
    scroll.height = scroll.height > 0 ? std::min(scroll.height, room) : room;
    this->scroll(scroll, content);
    const double above = flow_.used.height();
    column(width(), below);
    // The height used grew by a gap and the column, so this leaves the column's own height.
    remember(measured, {{0, flow_.used.height() - above - gap}});
}

void Ui::follow_wheel(Scrolled& state, const QRectF& view) {
    std::erase_if(window.events, [&](const Event& event) {
        if (event.kind != Event::Kind::wheel || event.layer != on_.layer || !view.contains(event.at)) return false;
        const double before = state.offset;
        state.offset = std::clamp(before - event.notches * 60, 0.0, state.hidden());
        return state.offset != before;  // at its end, what lies around it scrolls
    });
}

// on_ is that of the surroundings again. With nothing scrolling around it, the area takes the keys
// wherever the focus is; inside another one that hides something, only while the focus is on an
// item of its own.
void Ui::follow_keys(Scrolled& state, std::size_t first_item) {
    // What takes the keyboard in it stands behind the item of its text, if it has one.
    const std::size_t first =
        first_item - (first_item > 0 && on_.layer->items[first_item - 1].role == QAccessible::Pane);
    const auto items = std::span(on_.layer->items).subspan(first);
    if (state.hidden() <= 0 || (on_.scrolled && !std::ranges::count(items, window.focused, &Item::id))) return;
    // A page leaves 40 of the old view in sight: a view of 400 moves by 360.
    const double page = std::max(state.view - 40, 40.0);
    const std::pair<Qt::Key, double> ways[]{{Qt::Key_Up, -40},
                                            {Qt::Key_Down, 40},
                                            {Qt::Key_PageUp, -page},
                                            {Qt::Key_PageDown, page},
                                            {Qt::Key_Home, -state.height},
                                            {Qt::Key_End, state.height}};
    for (const auto& [key, way] : ways)
        if (take_key(key)) state.offset = std::clamp(state.offset + way, 0.0, state.hidden());
}

// Moves an item that has just got the keyboard into view, with some air. In a view from 0 to 300,
// one from 290 to 320 adds 32 to the offset.
void Ui::follow_focus(Scrolled& state, const QRectF& view, std::size_t first_item) {
    if (window.focused == state.shown) return;
    // Once noted, the same focus no longer pulls the view back, so the person can scroll away from
    // it.
    if (window.settled_) state.shown = window.focused;  // else it isn't where it will be
    const auto items = std::span(on_.layer->items).subspan(first_item);
    const auto item = std::ranges::find(items, window.focused, &Item::id);
    if (item == items.end()) return;
    constexpr double air = 12;
    // The top goes first, so an item taller than the view shows its beginning.
    if (item->rect.top() < view.top() + air)
        state.offset -= view.top() + air - item->rect.top();
    else
        state.offset += std::max(item->rect.bottom() + air - view.bottom(), 0.0);
}

// The handle is to the view as the view is to the content: 300 of 1200 gives 75, which leaves a
// way of 225. Halfway, at 450 of 900 hidden, it stands 112.5 down, and dragging it by 10 scrolls
// by 40.
void Ui::scroll_bar(Scrolled& state, const QRectF& view, std::string_view name) {
    const double length = std::max(24.0, view.height() * view.height() / state.height);
    const double way = std::max(view.height() - length, 1.0);
    const QRectF handle(view.right() + 3, view.top() + state.offset / state.hidden() * way, 4, length);
    const Response response = interact(name, handle.adjusted(-3, 0, 5, 0), {.role = QAccessible::ScrollBar});
    const bool held = window.active == response.id;
    // `grabbed` follows the offset until the press and then stands still, so the drag is reckoned
    // from where it began. The result may be out of range; scroll clamps it.
    if (held)
        state.offset = state.grabbed + (window.pointer_.y() - window.pressed_at_.y()) / way * state.hidden();
    else
        state.grabbed = state.offset;
    const double lit = held ? 1 : animate(response.id, "hover", response.hovered) / 2;
    draw_box(*this, handle, {.fill = mix(palette().border_strong, palette().text_muted, lit), .radius = 2});
}

}  // namespace qz::ui
