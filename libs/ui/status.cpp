/*
 * Draws a short message as a card at the lower right that fades in and out and may offer an
 * action. set puts until_ five seconds ahead; draw works out the fade from until_ and the window's
 * time and asks for the next repaint itself. While the pointer rests on the card, until_ moves
 * along with the time, so what remains stands still. The card has a layer of its own, marked as an
 * alert, and the search for things it might cover passes over such layers.
 */
#include "ui/status.h"

#include <algorithm>

#include "ui/paint.h"

namespace qz::ui {
namespace {

// Seconds. The five include both fades, so the card is fully visible for 4.72 of them.
constexpr double step = 0.14, shown_for = 5;
constexpr Font words_font{14, Weight::medium}, action_font{13, Weight::medium};

std::pair<Icon, QColor> sign_of(StatusKind kind) {
    if (kind == StatusKind::error) return {Icon::close, palette().danger};
    if (kind == StatusKind::success) return {Icon::check, palette().success};
    return {Icon::info, palette().accent_text};
}

// The top of something to press that lies there.
std::optional<double> top_of_pressable(const Window& window, const QRectF& place) {
    // From the last layer back to the first, ending with a modal one: what lies behind that
    // doesn't count.
    for (auto layer = window.layers().rbegin(); layer != window.layers().rend(); ++layer) {
        if ((*layer)->role == QAccessible::AlertMessage) continue;
        // Layers stand in pixels, items in points within their layer; the places compared here are
        // points in the window.
        const QPointF corner = QPointF((*layer)->pos()) / window.zoom;
        // `visible` and not `rect`, so what is scrolled out of sight is no obstacle.
        for (const Item& item : (*layer)->items)
            if (item.reacts && item.role != QAccessible::ScrollBar && item.visible.translated(corner).intersects(place))
                return item.visible.top() + corner.y();
        if ((*layer)->modal) break;
    }
    return std::nullopt;
}

// Never covers what the person may want to press next: gives way downwards if that is enough, else upwards.
QRectF out_of_the_way(const Window& window, const QRectF& usual) {
    // The card usually ends 32 above the window's edge, so 22 lower still leaves 10.
    for (const QRectF& place : {usual, usual.translated(0, 22)})
        if (!top_of_pressable(window, place)) return place;
    // Each round ends the card 4 above something it touched, so it rises every time and the loop
    // comes to an end. If that takes it out at the top, covering something is the lesser evil.
    QRectF place = usual;
    while (const auto top = top_of_pressable(window, place)) place.moveBottom(*top - 4);
    return place.top() < 0 ? usual : place;
}

// The id comes from the source text and so stays the same in another language.
Response draw_action(Ui& ui, const Text& text, const QRectF& place, const QColor& colour) {
    const Response response =
        ui.interact(text.source(), place, {.role = QAccessible::Link, .label = text.shown(), .name = text.shown()});
    const double hover = ui.animate(response.id, "hover", response.hovered || response.focused);
    draw_box(ui, place, {.fill = faded(colour, 0.12 * hover), .radius = 4});
    write(ui, text.shown(), action_font, place, colour, Qt::AlignCenter);
    return response;
}

}  // namespace

// Works from times alone and keeps nothing. Started at 10 for 5 seconds, at 10.07 it gives in 0.5,
// out 1 and until_out 4.79. A start that lies ahead counts as just begun.
std::optional<Fade> fade_progress(double start, double now, double seconds) {
    const double passed = std::max(now - start, 0.0);
    if (passed >= seconds) return std::nullopt;
    return Fade{.in = std::min(passed / step, 1.0),
                .out = std::min((seconds - passed) / step, 1.0),
                .until_out = std::max(seconds - step - passed, 0.0)};
}

void Status::set(Window& window, StatusKind kind, const Text& text, const Text& action) {
    text_ = text;
    action_ = action;
    kind_ = kind;
    until_ = window.now + shown_for;
    remaining_ = 0;
    // Otherwise draw would reckon until_ from the remaining_ just cleared, and the new text would
    // be gone at once.
    hovered_ = false;
    window.repaint_after(0);
}

bool Status::draw(Ui& ui) {
    if (text_.empty()) return false;
    const double now = ui.window.now;
    if (hovered_) until_ = now + remaining_;
    const auto fade = fade_progress(until_ - shown_for, now, shown_for);
    if (!fade) return hovered_ = false;
    // Sixty times a second while it fades; in between, one repaint when the fading out is due.
    ui.window.repaint_after(fade->in < 1 || fade->out < 1 ? 1.0 / 60 : fade->until_out);

    const QSizeF window = QSizeF(ui.window.size()) / ui.window.zoom;
    // The 20 are 8 between words and action and 6 at either side of its text.
    const double action = action_.empty() ? 0 : measure(ui, action_.shown(), action_font).width() + 20;
    // 40 for the sign at the left, 38 for the cross at the right.
    const double around = 40 + action + 38;
    const QSizeF words = measure(ui, text_.shown(), words_font, std::min(window.width() - 48, 460.0) - around);
    const QSizeF size(words.width() + around, std::max(words.height(), 20.0) + 24);
    const QPointF usual(window.width() - 24 - size.width(), window.height() - 32 - size.height());
    // The place is chosen for the card at rest; the slide of 8 comes on top, so it can't change
    // that choice on the way.
    const QPointF corner = out_of_the_way(ui.window, {usual, size}).topLeft() + QPointF(0, 8 * (1 - fade->in));
    // `over` wants the place within the current layer, while the corner is reckoned in the window.
    const QPointF layer = QPointF(ui.layer().pos()) / ui.window.zoom;
    constexpr double edge = 12;  // room for the shadow

    bool hovered = false, acted = false;
    ui.over("status", QRectF(corner - layer, size).adjusted(-edge, -edge, edge, edge), [&] {
        ui.layer().role = QAccessible::AlertMessage;
        ui.faded(fade->out, [&] {
            const QRectF card(QPointF(edge, edge), size);
            const QRectF middle(card.left() + 40, card.top(), words.width(), card.height());
            const auto [icon, colour] = sign_of(kind_);
            draw_shadow(ui, card, 8, {.colour = QColor(0, 0, 0, dark_mode() ? 60 : 30), .down = 3, .blur = 8});
            draw_box(ui, card, {.fill = palette().surface, .border = palette().border, .radius = 8});
            const Response all = ui.interact(text_.shown().toStdString(), card,  // each text is told
                                             {.role = QAccessible::Notification, .label = text_.shown()});
            draw_icon(ui, {card.left() + 14, card.center().y() - 8, 16, 16}, icon, colour);
            write(ui, text_.shown(), words_font, middle, palette().text_strong, Qt::AlignVCenter);
            draw_icon(ui, {card.right() - 28, card.center().y() - 7, 14, 14}, Icon::close, palette().text_muted);
            hovered = all.hovered;
            if (!action_.empty()) {
                const QRectF place(middle.right() + 8, card.center().y() - 12, action - 8, 24);
                const Response link = draw_action(ui, action_, place, colour);
                // Only one item is hovered at a time, so the pointer on the action would otherwise
                // count as having left the card.
                hovered |= link.hovered;
                acted = link.clicked;
            }
            // Over for the next drawing. until_ at 0 also keeps hovered_ false below, which would
            // push the end ahead again.
            if (all.clicked) until_ = 0;
        });
    });
    // Held at the moment the pointer arrives. At least 0.4 is more than a fade takes, so a card
    // that was already going comes back in full.
    if (hovered && !hovered_) remaining_ = std::max(until_ - now, 0.4);
    hovered_ = hovered && until_ > 0;
    if (acted) until_ = now + shown_for;
    return acted;
}

}  // namespace qz::ui
