/*
 * Provides the looks of panels and dialog cards, turns a framed area into a single button, and
 * covers the window with a modal dialog. Both pressable and dialog run anew in each frame: they
 * lay out the content first and then judge the input against the place it took.
 */
#include "ui/panels.h"

#include <algorithm>

#include "ui/paint.h"

namespace qz::ui {

Frame panel_frame() {
    return {.fill = palette().surface,
            .border = palette().border,
            .shadow = {.colour = QColor(0, 0, 0, dark_mode() ? 70 : 26), .down = 1, .blur = 4}};
}

Frame card_frame() {
    return {.fill = palette().surface,
            .border = palette().border,
            .radius = 24,
            .margin = {24, 22, 24, 22},
            .shadow = {.colour = QColor(0, 0, 0, dark_mode() ? 140 : 55), .down = 12, .blur = 36}};
}

bool pressable(Ui& ui, const Area& area, const Frame& frame, const Content& content) {
    // The frame goes first because interact needs its place, and the hover border and focus ring
    // must lie over it.
    const QRectF place = ui.frame(frame, content);
    const Response response = ui.interact(area.name, place,
                                          {.role = QAccessible::Button,
                                           .label = area.label.shown(),
                                           .name = to_qt(area.name),
                                           .hint = area.hint.shown(),
                                           .enabled = area.enabled});
    const double lit = ui.animate(response.id, "hover", response.hovered);
    draw_box(ui, place, {.border = faded(palette().text_muted, lit / 2), .radius = frame.radius});
    draw_focus(ui, response, place, frame.radius);
    if (response.hovered) ui.point_hand();
    return response.clicked;
}

bool dialog(Ui& ui, const Dialog& dialog, const Content& content) {
    Window& window = ui.window;
    quint64& last_frame = ui.keep<quint64>(std::string(dialog.name) + " frame");
    // Called last in frame 41, a dialog is still open in 42, but opens anew in 50. The 0 stands
    // for never shown.
    const bool opens = last_frame + 1 < window.frame_number || last_frame == 0;
    last_frame = window.frame_number;
    if (opens) window.focus(0);

    bool dismissed = false;
    // The place counts from the current layer, so the layer's own offset is taken back: at 30
    // pixels and zoom 1.5 it starts at -20.
    const QRectF all(QPointF(ui.layer().pos()) / -window.zoom, QSizeF(window.size()) / window.zoom);
    ui.over(dialog.name, all, [&] {
        ui.layer().introduce(QAccessible::Dialog, dialog.title.shown());
        ui.layer().modal = true;
        for (const auto key : {Qt::Key_Return, Qt::Key_Space})
            if (opens) ui.take_key(key);
        ui.painter().fillRect(ui.room(), QColor(15, 23, 42, dark_mode() ? 205 : 185));
        Frame card = card_frame();
        // Leaves 24 points on both sides. The inner max keeps the upper bound from falling below
        // 180, which std::clamp requires.
        card.width = std::clamp(dialog.width, 180.0, std::max(ui.width() - 48, 180.0));
        card.centred = true;
        QRectF place;
        ui.frame({.margin = {0, 12, 0, 12}, .height = ui.height()}, [&] { place = ui.frame(card, content); });
        // Runs after the content, so an open drop-down inside gets Escape first and only its list
        // closes.
        dismissed =
            ui.take_key(Qt::Key_Escape) || std::ranges::any_of(window.events, [&](const Event& event) {
                return event.kind == Event::Kind::press && event.layer == &ui.layer() && !place.contains(event.at);
            });
    });
    return dismissed;
}

}  // namespace qz::ui
