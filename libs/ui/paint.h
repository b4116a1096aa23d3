// What widgets paint with. Places are in points; edges fall on whole pixels.
#pragma once
#include "ui/icon.h"
#include "ui/theme.h"
#include "ui/ui.h"

namespace qz::ui {

QFont qt_font(const Font& font, double zoom = 1);

// Text breaks into lines where `width` ends.
QSizeF measure(Ui& ui, const QString& text, const Font& font, double width = 1e6);
void write(Ui& ui, const QString& text, const Font& font, const QRectF& place, const QColor& colour,
           Qt::Alignment alignment = Qt::AlignLeft | Qt::AlignTop);

struct Box {
    QColor fill, border;
    double border_width = 1, radius = 6;
};
void draw_box(Ui& ui, const QRectF& place, const Box& box);
void draw_shadow(Ui& ui, const QRectF& place, double radius, const Shadow& shadow);
// The ring around what has the keyboard.
void draw_focus(Ui& ui, const Response& response, const QRectF& place, double radius,
                const QColor& colour = palette().accent);
void draw_icon(Ui& ui, const QRectF& place, Icon icon, const QColor& colour);
void draw_fade(Ui& ui, const QRectF& place, const QColor& top, const QColor& bottom);

QRectF in_middle(const QRectF& place, QSizeF size);

}  // namespace qz::ui
