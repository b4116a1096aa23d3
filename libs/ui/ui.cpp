/*
 * Lays things out while they are drawn and answers widgets from what the window knows. take hands
 * out places in the current flow, within runs content in a flow of its own, and row, column and
 * frame start from the size found in the last drawing; where it was wrong, the frame is marked as
 * unsettled. interact and tell add items to the layer in drawing order, under ids made from scope
 * and name. flow_, gap and on_ say where the drawing stands, so whatever changes them for some
 * content puts them back after it.
 */
#include "ui/ui.h"

#include <algorithm>
#include <cmath>

#include "ui/paint.h"

namespace qz::ui {

// ---- Where things go

QRectF Ui::room() const {
    // What is left, less the gap that the next thing will have before it; the first one has none.
    QRectF room = flow_.room;
    if (!flow_.first) (flow_.across ? room.setLeft(room.left() + gap) : room.setTop(room.top() + gap));
    return room;
}

double Ui::width() const { return std::max(room().width(), 0.0); }
double Ui::height() const { return std::max(room().height(), 0.0); }

// Hands out the next place and moves the room on behind it. In a column with a gap of 8, things 30
// and 50 high start at 0 and 38 and use 88. In a row they are centred in the height of the line,
// at whole points, and one taller than the line starts at its top.
QRectF Ui::take(QSizeF size) {
    QRectF place(room().topLeft(), size);
    const double before = flow_.first ? 0 : gap;
    if (flow_.across) {
        place.translate(0, std::max(0.0, std::floor((flow_.line - size.height()) / 2)));
        flow_.room.setLeft(place.right());
        flow_.used = {flow_.used.width() + before + size.width(), std::max(flow_.used.height(), size.height())};
    } else {
        flow_.room.setTop(place.bottom());
        flow_.used = {std::max(flow_.used.width(), size.width()), flow_.used.height() + before + size.height()};
    }
    // Only now, since room() above had to see whether this was the first.
    flow_.first = false;
    return place;
}

// Comes on top of the gap and doesn't count as a thing: what follows it at the very start still
// has no gap.
void Ui::space(double points) {
    if (flow_.across) {
        flow_.room.setLeft(flow_.room.left() + points);
        flow_.used.rwidth() += points;
    } else {
        flow_.room.setTop(flow_.room.top() + points);
        flow_.used.rheight() += points;
    }
}

// Returns the inner flow, from which the caller learns what the content used. The content may set
// another gap; it doesn't last beyond it.
Ui::Flow Ui::within(const Flow& flow, const Content& content) {
    const Flow outer = std::exchange(flow_, flow);
    const double outer_gap = gap;
    content();
    gap = outer_gap;
    return std::exchange(flow_, outer);
}

// How large something gets is known only when it has been drawn, so it gets the place that it needed last time. Where
// that was wrong, the frame is drawn anew.
std::size_t Ui::measure(Layer::Measure& known) {
    // Sizes are told apart by the order of the calls within a layer alone. When something appears
    // or goes, those after it find another's size at first, until remember puts it right.
    const std::size_t place = on_.layer->next_measure_++;
    if (place == on_.layer->measures_.size()) on_.layer->measures_.emplace_back();
    // A copy and an index, no reference: content in between may make measures_ grow and move.
    known = on_.layer->measures_[place];
    return place;
}

void Ui::remember(std::size_t place, const Layer::Measure& found) {
    // An equal size must change nothing, or the frame would never settle.
    if (on_.layer->measures_[place] == found) return;
    on_.layer->measures_[place] = found;
    window.settled_ = false;
}

// With springs it takes the whole width and shares out what is spare: 300 wide with 180 of content
// and two springs gives 60 to each. Without them it takes just the width needed.
void Ui::row(const Content& content) {
    Layer::Measure known;
    const auto measured = measure(known);
    const double whole = width();
    // Read before take, which uses up this room.
    const QRectF left = room();
    const QRectF place = take({known.springs ? whole : known.size.width(), known.size.height()});
    const double spare = std::max(whole - known.size.width(), 0.0);
    const Flow row = within({.room = {place.topLeft(), QSizeF(whole, left.height())},
                             .across = true,
                             .line = known.size.height(),
                             .spring = known.springs ? std::floor(spare / known.springs) : 0},
                            content);
    remember(measured, {row.used, row.springs});
}

void Ui::spring() {
    flow_.room.translate(flow_.spring, 0);  // it gives way, so what follows has the room that it takes now
    // `used` isn't touched, so the width remembered is that of the content alone. The count serves
    // the next drawing; in the first one springs have no width.
    ++flow_.springs;
}

// With a width of 0 it takes what its content needed last time, yet the content is offered all the
// width there is and so can grow.
void Ui::column(double width, const Content& content) {
    Layer::Measure known;
    const auto measured = measure(known);
    const QSizeF left = room().size();
    const QRectF place = take({width > 0 ? width : known.size.width(), known.size.height()});
    const QSizeF inside(width > 0 ? width : left.width(), left.height());
    const Flow column = within({.room = {place.topLeft(), inside}}, content);
    remember(measured, {column.used});
}

// The box lies under its content and must be painted first, so its size comes from the last
// drawing. A narrow one fits its content up to `most`; frame.height is a least height. A centred
// one uses up all the room and stands in its middle.
QRectF Ui::frame(const Frame& frame, const Content& content) {
    Layer::Measure known;
    const auto measured = measure(known);
    const QSizeF edges(frame.margin.left() + frame.margin.right(), frame.margin.top() + frame.margin.bottom());
    const double most = frame.width > 0 ? std::min(frame.width, width()) : width();
    const QRectF around = room();
    const QSizeF needed = known.size + edges;
    const QSizeF size(frame.narrow ? std::min(needed.width(), most) : most, std::max(needed.height(), frame.height));
    const QRectF place = frame.centred ? in_middle(take(around.size()), size) : take(size);
    const double below = frame.height > 0 ? frame.height
                         : frame.centred  ? around.height()
                                          : around.bottom() - place.top();
    draw_shadow(*this, place, frame.radius, frame.shadow);
    draw_box(*this, place, {frame.fill, frame.border, frame.border_width, frame.radius});
    const QPointF corner = place.topLeft() + QPointF(frame.margin.left(), frame.margin.top());
    const Flow inside = within({.room = {corner, QSizeF(most, below) - edges}}, content);
    // Without the margins, which are added anew each time.
    remember(measured, {inside.used});
    return place;
}

// The layer is made at the first call and found again by its id. `place` is in points of the
// current layer; the geometry is in pixels, moved by where that layer stands.
void Ui::over(std::string_view name, const QRectF& place, const Content& content) {
    const Id id = id_of(on_.scope, name);
    Layer*& above = window.layers_[id];
    if (!above) above = new Layer(window);
    const QRectF pixels(place.topLeft() * window.zoom, place.size() * window.zoom);
    above->setGeometry(pixels.toRect().translated(on_.layer->pos()));
    on_layer(*above, id, content);
}

void Ui::on_layer(Layer& layer, Id scope, const Content& content) {
    const double scale = layer.devicePixelRatioF();
    const QSize pixels = (QSizeF(layer.size()) * scale).toSize();
    if (layer.drawing_.size() != pixels) layer.drawing_ = QImage(pixels, QImage::Format_ARGB32_Premultiplied);
    layer.drawing_.setDevicePixelRatio(scale);
    layer.drawing_.fill(Qt::transparent);
    // A layer may be drawn more than once under the same frame number. Only the first time moves
    // its items to items_before_, so that these remain the ones of an earlier frame.
    if (std::exchange(layer.drawn_in_, window.frame_number) != window.frame_number)
        layer.items_before_ = std::move(layer.items);
    layer.items.clear();
    layer.modal = false;
    // Measures go by order, so each drawing has to count from the beginning.
    layer.next_measure_ = 0;
    layer.cursor_ = Qt::ArrowCursor;
    window.drawn_.push_back(&layer);

    QPainter painter(&layer.drawing_);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter.scale(window.zoom, window.zoom);
    const QRectF all({}, QSizeF(layer.size()) / window.zoom);
    // A fresh sheet: the clip of what opened this layer doesn't reach into it. The old one returns
    // before `painter`, to which the new one points, is gone.
    const Sheet below = std::exchange(on_, {.layer = &layer, .painter = &painter, .clip = all, .scope = scope});
    within({.room = all}, [&] {
        gap = 8;
        content();
    });
    on_ = below;
}

// ---- How they are

void Ui::part(std::string_view name, const Content& content) {
    // Things of the same name in different parts get different ids.
    const Id outer = std::exchange(on_.scope, id_of(on_.scope, name));
    content();
    on_.scope = outer;
}

// Fills in hints that are still empty, so with one inside another the inner hint stays.
void Ui::hinted(const Text& hint, const Content& content) {
    const std::size_t first = on_.layer->items.size();
    content();
    for (std::size_t index = first; index < on_.layer->items.size(); ++index)
        if (on_.layer->items[index].hint.isEmpty()) on_.layer->items[index].hint = hint.shown();
}

void Ui::first_by_tab(const Content& content) {
    const std::size_t first = on_.layer->items.size();
    content();
    for (std::size_t index = first; index < on_.layer->items.size(); ++index) on_.layer->items[index].first = true;
}

void Ui::faded(double opacity, const Content& content) {
    // Multiplied, so nested fading adds up: 0.5 in 0.5 is 0.25.
    const double outer = on_.painter->opacity();
    on_.painter->setOpacity(outer * opacity);
    content();
    on_.painter->setOpacity(outer);
}

// Whoever asks first while drawing gets the key, as all events that match are removed. The
// modifiers must be exactly these, and a covered layer leaves the events for others.
bool Ui::take_key(int key, Qt::KeyboardModifiers modifiers) {
    return !on_.layer->covered_ && std::erase_if(window.events, [&](const Event& event) {
        return event.kind == Event::Kind::key && event.key == key && event.modifiers == modifiers;
    });
}

// ---- For widgets

Id Ui::new_id(Id wanted) {
    const int same = window.used_ids_[wanted]++;
    return same ? id_of(wanted, std::to_string(same)) : wanted;
}

// Adds the item and tells what has happened to it. A disabled one is listed too, but its answer
// holds no more than its id and focus.
Response Ui::interact(std::string_view source, const QRectF& rect, Item item) {
    item.id = new_id(id_of(on_.scope, source));
    item.rect = rect;
    item.visible = rect & on_.clip;
    item.reacts = true;
    Response response{.id = item.id, .focused = window.focused == item.id};
    if (item.enabled) {
        response.hovered = window.hovered == item.id;
        response.down = response.hovered && window.active == item.id;
        response.clicked = std::ranges::count(window.clicked_, item.id) > 0 || window.pressed_ == item.id;
        response.drag_started = window.drag_started_ == item.id;
        // Used up here, so that drawing the frame anew doesn't act on it twice.
        if (window.pressed_ == item.id) window.pressed_ = 0;
        // A field for editing needs these keys itself.
        if (response.focused && !item.edit && (take_key(Qt::Key_Space) || take_key(Qt::Key_Return)))
            response.clicked = true;
    }
    on_.layer->items.push_back(std::move(item));
    return response;
}

// The extra "text" in the id keeps it apart from something to press with the same source.
Id Ui::tell(std::string_view source, const QRectF& rect, QAccessible::Role role, const QString& text) {
    const Id id = new_id(id_of(id_of(on_.scope, "text"), source));
    on_.layer->items.push_back({.id = id, .role = role, .label = text, .rect = rect, .visible = rect & on_.clip});
    return id;
}

// Goes evenly from one value to another in the given time. At its first call the motion has
// already ended, so a new thing stands at its target at once.
double Ui::animate(Id id, std::string_view what, double target, double seconds) {
    struct Motion {
        double from, to, start;
    };
    auto& motion = window.memory<Motion>(id_of(id, what), {target, target, window.now - seconds});
    const auto value = [&] {
        return motion.from + (motion.to - motion.from) * std::min((window.now - motion.start) / seconds, 1.0);
    };
    // Starts from where it is now: turned back halfway from 0 to 1, it goes from 0.5 to 0 without
    // a jump.
    if (motion.to != target) motion = {value(), target, window.now};
    if (window.now - motion.start < seconds) window.repaint_after(1.0 / 60);
    return value();
}

}  // namespace qz::ui
