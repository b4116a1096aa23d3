/*
 * Paints text, boxes, shadows, focus rings and gradients with the painter of the given Ui. Callers
 * speak in unzoomed points; text is laid out and drawn in zoomed pixels, while the edges of boxes,
 * shadows and icons are rounded to device pixels. Measuring and writing go through the same cached
 * line breaks, so text written into the width it was measured for breaks alike. Shadows are
 * blurred once into a small cached frame, which is then cut up and stretched to any size.
 */
#include "ui/paint.h"

#include <QCache>
#include <QFontDatabase>
#include <QGraphicsBlurEffect>
#include <QGraphicsPixmapItem>
#include <QGraphicsScene>
#include <QGuiApplication>
#include <QPixmapCache>
#include <QScreen>
#include <QTextLayout>
#include <algorithm>
#include <cmath>

namespace qz::ui {
namespace {

// ---- Text: broken into lines once, then only drawn

struct Key {
    QString text;
    // The zoom is already multiplied into points, so text at another zoom gets an entry of its
    // own.
    double points, width;
    Weight weight;
    bool monospaced;
    bool operator==(const Key&) const = default;
};
size_t qHash(const Key& key, size_t seed = 0) {
    return qHashMulti(seed, key.text, key.points, key.width, int(key.weight), key.monospaced);
}

struct Lines {
    QTextLayout layout;
    QSizeF size{0, 0};  // in pixels
};

// The result belongs to the cache, and a later call may push it out, so finish with it before
// asking for other text.
const Lines& lines_within(const QString& text, const Font& font, double width, double zoom) {
    // Holds up to 2000 layouts at a cost of 1 each; beyond that the least recently used are
    // deleted.
    static QCache<Key, Lines> cache(2000);
    const Key key{text, font.points * zoom, width, font.weight, font.monospaced};
    if (const Lines* known = cache.object(key)) return *known;
    auto lines = std::make_unique<Lines>();
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    // QTextLayout doesn't start a new line at a newline character, but does at a line separator.
    lines->layout.setText(QString(text).replace(u'\n', QChar::LineSeparator));
    lines->layout.setFont(qt_font(font, zoom));
    lines->layout.setTextOption(option);
    lines->layout.setCacheEnabled(true);
    lines->layout.beginLayout();
    // createLine gives an invalid line once the text is used up. Heights are rounded up, so the
    // lines start on whole pixels below each other.
    for (QTextLine line = lines->layout.createLine(); line.isValid(); line = lines->layout.createLine()) {
        line.setLineWidth(width);
        line.setPosition({0, lines->size.height()});
        lines->size = {std::max(lines->size.width(), std::ceil(line.naturalTextWidth())),
                       lines->size.height() + std::ceil(line.height())};
    }
    lines->layout.endLayout();
    // Qt breaks a line that fits to the pixel; what was broken once must break alike in the width that it asks for.
    if (lines->layout.lineCount() > 1) lines->size.rwidth() += 1;
    // The cache takes ownership, hence the release.
    cache.insert(key, lines.release());
    return *cache.object(key);
}

const Lines& lines_of(const QString& text, const Font& font, double width, double zoom) {
    // First tries the text broken only at its own newlines, and keeps that if it fits with half a
    // pixel to spare for rounding. With width 100.3 and zoom 1.5 there are 150.45 pixels: text 150
    // wide stays whole, text 151 wide is broken again at 150. Text that fits thus shares one
    // layout, however wide its place is.
    const Lines& whole = lines_within(text, font, 1e6, zoom);
    return whole.size.width() <= width * zoom + 0.5 ? whole : lines_within(text, font, std::floor(width * zoom), zoom);
}

// A small blurred square with round corners, stretched like the frame of a picture.
QPixmap shadow_frame(int edge, int margin, double radius, double scale, const Shadow& shadow) {
    // edge and margin may be left out of the key only because draw_shadow derives both from the
    // radius and the blur.
    const QString key =
        QStringLiteral("shadow %1 %2 %3 %4").arg(radius).arg(shadow.blur).arg(scale).arg(shadow.colour.rgba());
    QPixmap frame;
    if (QPixmapCache::find(key, &frame)) return frame;
    // Two corners and one point between them, which is the part that gets stretched.
    const double side = (2 * edge + 1) * scale;
    QPixmap shape{int(side), int(side)};
    shape.fill(Qt::transparent);
    QPainter shape_painter(&shape);
    shape_painter.setRenderHint(QPainter::Antialiasing);
    shape_painter.setPen(Qt::NoPen);
    shape_painter.setBrush(shadow.colour);
    shape_painter.drawRoundedRect(QRectF(0, 0, side, side), radius * scale, radius * scale);
    shape_painter.end();

    // The item takes ownership of the effect and the scene that of the item, so both go when the
    // scene leaves this function.
    auto* blur = new QGraphicsBlurEffect;
    blur->setBlurRadius(shadow.blur * scale);
    blur->setBlurHints(QGraphicsBlurEffect::QualityHint);
    QGraphicsScene scene;
    scene.addPixmap(shape)->setGraphicsEffect(blur);
    const int whole = int((2 * (edge + margin) + 1) * scale);
    frame = QPixmap(whole, whole);
    frame.fill(Qt::transparent);
    QPainter painter(&frame);
    // The source starts at minus margin, because the blur spills over the shape on all sides and
    // would be cut off at 0.
    scene.render(&painter, QRectF(0, 0, whole, whole), QRectF(-margin * scale, -margin * scale, whole, whole));
    painter.end();
    QPixmapCache::insert(key, frame);
    return frame;
}

double pixels_per_point(const Ui& ui) { return ui.window.zoom * ui.window.devicePixelRatioF(); }

QRectF on_pixels(const QRectF& place, double scale) {
    const auto edge = [&](double at) { return std::round(at * scale) / scale; };
    return {QPointF(edge(place.left()), edge(place.top())), QPointF(edge(place.right()), edge(place.bottom()))};
}

}  // namespace

QFont qt_font(const Font& font, double zoom) {
    // Font sizes count pixels at zoom 1: with 96 dots per inch, 14 becomes 10.5 typographic
    // points, which is 14 pixels again.
    QFont made = font.monospaced ? QFontDatabase::systemFont(QFontDatabase::FixedFont) : QFont(QStringLiteral("Onest"));
    // Half points; setPixelSize takes whole numbers only.
    made.setPointSizeF(font.points * zoom * 72 / QGuiApplication::primaryScreen()->logicalDotsPerInch());
    made.setWeight(QFont::Weight(font.weight));
    made.setHintingPreference(QFont::PreferVerticalHinting);
    return made;
}

QSizeF measure(Ui& ui, const QString& text, const Font& font, double width) {
    return lines_of(text, font, width, ui.window.zoom).size / ui.window.zoom;
}

void write(Ui& ui, const QString& text, const Font& font, const QRectF& place, const QColor& colour,
           Qt::Alignment alignment) {
    const double zoom = ui.window.zoom;
    const Lines& lines = lines_of(text, font, place.width(), zoom);
    const QRectF pixels(place.topLeft() * zoom, place.size() * zoom);
    double top = pixels.top();
    // Text taller than its place gives a negative offset and sticks out equally above and below.
    if (alignment & Qt::AlignVCenter) top += (pixels.height() - lines.size.height()) / 2;
    const QRectF seen(ui.clip().topLeft() * zoom, ui.clip().size() * zoom);
    QPainter& painter = ui.painter();
    const QTransform zoomed = painter.worldTransform();
    // From here on everything is in pixels, as the zoom is already in the font and the positions.
    // The old transform must be put back, since later painting counts on it.
    painter.setWorldTransform({});  // letters of the right size are sharper than enlarged ones
    painter.setPen(colour);
    for (int index = 0; index < lines.layout.lineCount(); ++index) {
        const QTextLine line = lines.layout.lineAt(index);
        // Lines wholly above or below the clip are skipped, which spares work for long text that
        // is scrolled.
        if (top + line.y() + line.height() < seen.top() || top + line.y() > seen.bottom()) continue;
        // Taken for each line separately, so short lines are centred or set right on their own.
        const double spare = pixels.width() - line.naturalTextWidth();
        const double left = alignment & Qt::AlignHCenter ? spare / 2 : alignment & Qt::AlignRight ? spare : 0;
        line.draw(&painter, {std::round(pixels.left() + left), std::round(top)});
    }
    painter.setWorldTransform(zoomed);
}

void draw_box(Ui& ui, const QRectF& place, const Box& box) {
    const double scale = pixels_per_point(ui);
    QRectF edge = on_pixels(place, scale);
    QPainter& painter = ui.painter();
    painter.setBrush(box.fill.isValid() ? QBrush(box.fill) : Qt::NoBrush);
    if (box.border.isValid() && box.border.alpha() > 0 && box.border_width > 0) {
        // A border never gets thinner than one device pixel. The pen straddles its path, so the
        // path moves in by half the width to keep the border inside the place: a border of 2 moves
        // it by 1.
        const double width = std::max(box.border_width, 1 / scale), half = width / 2;
        painter.setPen(QPen(box.border, width));
        edge.adjust(half, half, -half, -half);
    } else {
        painter.setPen(Qt::NoPen);
    }
    painter.drawRoundedRect(edge, box.radius, box.radius);
}

void draw_shadow(Ui& ui, const QRectF& place, double radius, const Shadow& shadow) {
    if (shadow.blur <= 0 || !shadow.colour.isValid()) return;
    const double scale = pixels_per_point(ui);
    // With blur 4 and radius 6, margin is 4 and edge 11, so corners measure 15 and the frame 31 at
    // scale 1. The cuts then fall at 0, 15, 16 and 31: corners keep their size, and the strip
    // between 15 and 16 is stretched along the sides.
    const int margin = int(std::ceil(shadow.blur)), edge = int(std::ceil(shadow.blur + radius)) + 1;
    const QPixmap frame = shadow_frame(edge, margin, radius, scale, shadow);
    const QRectF outer = on_pixels(place.translated(0, shadow.down).adjusted(-margin, -margin, margin, margin), scale);
    const double corner = edge + margin, from = corner * scale, side = frame.width();
    const double lefts[]{outer.left(), outer.left() + corner, outer.right() - corner, outer.right()};
    const double tops[]{outer.top(), outer.top() + corner, outer.bottom() - corner, outer.bottom()};
    const double cuts[]{0, from, side - from, side};
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            if (row != 1 || column != 1)  // what casts the shadow covers its middle
                ui.painter().drawPixmap(
                    QRectF(QPointF(lefts[column], tops[row]), QPointF(lefts[column + 1], tops[row + 1])), frame,
                    QRectF(QPointF(cuts[column], cuts[row]), QPointF(cuts[column + 1], cuts[row + 1])));
}

void draw_focus(Ui& ui, const Response& response, const QRectF& place, double radius, const QColor& colour) {
    // Asked for on every call and tested by its value, not by the focus, so the ring can still
    // fade out after the focus has gone.
    const double ring = ui.animate(response.id, "focus-ring", response.focused);
    if (ring > 0)
        draw_box(ui, place.adjusted(-3, -3, 3, 3),
                 {.border = faded(colour, ring), .border_width = 2, .radius = radius + 2});
}

void draw_icon(Ui& ui, const QRectF& place, Icon icon, const QColor& colour) {
    draw_icon(ui.painter(), on_pixels(place, pixels_per_point(ui)), icon, colour);
}

void draw_fade(Ui& ui, const QRectF& place, const QColor& top, const QColor& bottom) {
    QLinearGradient gradient(place.topLeft(), place.bottomLeft());
    gradient.setColorAt(0, top);
    gradient.setColorAt(1, bottom);
    ui.painter().fillRect(place, gradient);
}

// A size larger than the place sticks out evenly on both sides.
QRectF in_middle(const QRectF& place, QSizeF size) {
    return {place.center() - QPointF(size.width() / 2, size.height() / 2), size};
}

}  // namespace qz::ui
