#include "ui/status.h"

#include <algorithm>

#include "ui/paint.h"

namespace qz::ui {
namespace {

constexpr double step = 0.14, shown_for = 5;

}  // namespace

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
    hovered_ = false;
    window.repaint_after(0);
}

bool Status::draw(Ui& ui) {
    if (text_.empty()) return false;
    const double now = ui.window.now;
    if (hovered_) until_ = now + remaining_;
    const auto fade = fade_progress(until_ - shown_for, now, shown_for);
    if (!fade) return hovered_ = false;
    ui.window.repaint_after(fade->in < 1 || fade->out < 1 ? 1.0 / 60 : fade->until_out);

    const Palette& colours = palette();
    const Font font{14, Weight::medium}, action_font{13, Weight::medium};
    const auto [icon, colour] = [&]() -> std::pair<Icon, QColor> {
        if (kind_ == StatusKind::error) return {Icon::close, colours.danger};
        if (kind_ == StatusKind::success) return {Icon::check, colours.success};
        return {Icon::info, colours.accent_text};
    }();
    const QSizeF window = QSizeF(ui.window.size()) / ui.window.zoom;
    const double action = action_.empty() ? 0 : measure(ui, action_.shown(), action_font).width() + 20;
    const double around = 14 + 16 + 10 + action + 10 + 14 + 14, most = std::min(window.width() - 48, 460.0);
    const QSizeF words = measure(ui, text_.shown(), font, most - around);
    const QSizeF size(words.width() + around, std::max(words.height(), 20.0) + 24);
    constexpr double edge = 20;  // room for the shadow
    const QPointF corner(window.width() - 24 - size.width(), window.height() - 24 - 8 * fade->in - size.height());
    const QPointF layer = QPointF(ui.layer().pos()) / ui.window.zoom;

    bool acted = false;
    ui.over("status", QRectF(corner - layer, size).adjusted(-edge, -edge, edge, edge), [&] {
        ui.layer().introduce(QAccessible::AlertMessage, text_.shown());
        ui.faded(fade->out, [&] {
            const QRectF card(QPointF(edge, edge), size);
            const int shade = int((dark_mode() ? 60 : 30) * fade->out);
            draw_shadow(ui, card, 8, {.colour = QColor(0, 0, 0, shade), .down = 4, .blur = 14});
            draw_box(ui, card, {.fill = colours.surface, .border = colours.border, .radius = 8});
            const Response all = ui.interact("card", card, {.role = QAccessible::AlertMessage, .label = text_.shown()});
            draw_icon(ui, {card.left() + 14, card.center().y() - 8, 16, 16}, icon, colour);
            write(ui, text_.shown(), font, {card.left() + 40, card.top(), words.width(), card.height()},
                  colours.text_strong, Qt::AlignVCenter);
            bool over_action = false;
            if (!action_.empty()) {
                const QRectF link(card.left() + 40 + words.width() + 8, card.center().y() - 12, action - 8, 24);
                const Response pressed =
                    ui.interact(action_.source(), link,
                                {.role = QAccessible::Link, .label = action_.shown(), .name = action_.shown()});
                draw_box(ui, link,
                         {.fill = faded(colour, 0.12 * ui.animate(pressed.id, "hover", pressed.hovered)), .radius = 4});
                write(ui, action_.shown(), action_font, link, colour, Qt::AlignCenter);
                over_action = pressed.hovered;
                acted = pressed.clicked;
            }
            draw_icon(ui, {card.right() - 28, card.center().y() - 7, 14, 14}, Icon::close, colours.text_muted);
            if ((all.hovered || over_action) && !hovered_) remaining_ = std::max(until_ - now, 0.4);
            hovered_ = all.hovered || over_action;
            if (all.clicked) until_ = 0, hovered_ = false;
        });
    });
    if (acted) until_ = now + shown_for;
    if (hovered_ || until_ == 0) ui.window.repaint_after(hovered_ ? 0.1 : 0);
    return acted;
}

}  // namespace qz::ui
