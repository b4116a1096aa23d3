/*
 * Renders SVG resources into pixmaps at the exact pixel size needed and keeps them in
 * QPixmapCache. Icons and pictures share one draw function; they differ in the path and in the
 * colour handed to it. app_icon uses the same way to fill a QIcon with several sizes.
 */
#include "ui/icon.h"

#include <QFile>
#include <QPixmapCache>
#include <QSvgRenderer>

namespace qz::ui {
namespace {

#define QZ_NAMES(...) #__VA_ARGS__
// The extra step expands the list before it is turned into a string; QZ_NAMES(QZ_ICONS) would give
// the text "QZ_ICONS".
#define QZ_NAMES_OF(list) QZ_NAMES(list)

QString file_of(Icon icon) {
    // The enum and these names come from one list, so the enum's value is the index: gear is 1 and
    // gives ":/icons/gear.svg". Icon::none has no name here, so it must be turned away before the
    // call.
    static const QStringList names = QString::fromLatin1(QZ_NAMES_OF(QZ_ICONS)).split(QStringLiteral(", "));
    return QStringLiteral(":/icons/%1.svg").arg(names[int(icon)]);
}

QByteArray carried(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

// Drawn once for each size and colour.
void draw(QPainter& painter, const QRectF& place, const QString& path, const QColor& colour) {
    // A place of 16 by 16 under a scale of 1.5 is rendered as 24 by 24 pixels, so it is not
    // stretched when drawn.
    const double scale = painter.deviceTransform().m11();
    const QSize pixels((place.size() * scale).toSize());
    if (pixels.isEmpty()) return;
    const QString key =
        QStringLiteral("%1 %2 %3 %4").arg(path).arg(pixels.width()).arg(pixels.height()).arg(colour.rgba());
    QPixmap picture;
    if (!QPixmapCache::find(key, &picture)) {
        picture = QPixmap(pixels);
        picture.fill(Qt::transparent);
        QPainter once(&picture);
        // name() gives the colour without its alpha, which is why the opacity is set on the
        // painter.
        QSvgRenderer svg(carried(path).replace("currentColor", colour.name().toLatin1()));
        svg.setAspectRatioMode(Qt::KeepAspectRatio);
        once.setOpacity(colour.alphaF());
        svg.render(&once);
        once.end();
        QPixmapCache::insert(key, picture);
    }
    painter.drawPixmap(place, picture, picture.rect());
}

}  // namespace

void draw_icon(QPainter& painter, const QRectF& place, Icon icon, const QColor& colour) {
    if (icon != Icon::none) draw(painter, place, file_of(icon), colour);
}

void draw_picture(QPainter& painter, const QRectF& place, Picture picture) {
    draw(painter, place,
         picture == Picture::logo ? QStringLiteral(":/pictures/logo.svg") : QStringLiteral(":/pictures/mascot.svg"),
         Qt::black);
}

QIcon app_icon() {
    QIcon icon;
    for (const int side : {16, 22, 24, 32, 48, 64, 128, 256}) {
        QPixmap picture(side, side);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        draw_picture(painter, picture.rect(), Picture::logo);
        painter.end();
        icon.addPixmap(picture);
    }
    return icon;
}

}  // namespace qz::ui
