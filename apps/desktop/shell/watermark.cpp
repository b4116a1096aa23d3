/*
 * Shows a see-through strip with the names of those connected and the UTC time, which lets clicks
 * pass to what is below. show() decides whether it is there; from then on tick() places, shapes
 * and repaints it and arms the timer for the next second, so it follows the window and the screen
 * by itself. The window given to show() is kept by pointer and must live as long as the clock
 * runs.
 */
#include "desktop/shell/watermark.h"

#include <QDateTime>
#include <QGuiApplication>
#include <QPainter>
#include <QPainterPath>
#include <QScreen>
#include <algorithm>

#include "desktop/screens/specialist.h"
#include "ui/paint.h"
#include "ui/text.h"

namespace qz::desktop {
namespace {

constexpr std::size_t most_names = 3;
constexpr int thickness = 26, edge = 12, gap = 8, least_width = 180;
constexpr int before_buttons = 186;  // the program's name, in the window's title bar

QFont letters() { return ui::qt_font({11.5, ui::Weight::medium}); }

QString line(const QString& names, const QString& time) {
    return QStringLiteral("Q-Zandrel · %1 · %2 UTC").arg(names, time);
}
// At any time of the day.
int widest(const QString& names) {
    // Measured with a fixed time, so the width doesn't change from second to second.
    return QFontMetrics(letters()).horizontalAdvance(line(names, QStringLiteral("00:00:00"))) + 2;
}

}  // namespace

QRect line_place(int wanted, const QRect& screen, const QRect& window) {
    const int width = std::min(std::max(wanted, least_width), screen.width() - 2 * edge);
    // QRect::right() is the last pixel inside: 1919 on a screen 1920 wide, so a strip of 455
    // starts at 1919 - 455 - 12 = 1452.
    const int left = screen.x() + edge, right = std::max(screen.right() - width - edge, left);
    QRect place(right, screen.y() + gap, width, thickness);
    if (window.intersects(place)) place.moveLeft(left);
    if (window.intersects(place))
        place.setWidth(std::min(width, std::max(window.x() + before_buttons - left, least_width)));
    return place;
}

Watermark::Watermark() : AboveAll(QStringLiteral("Q-Zandrel Session Watermark"), Qt::WindowTransparentForInput) {
    setAttribute(Qt::WA_TranslucentBackground);
    clock_.setSingleShot(true);
    connect(&clock_, &QTimer::timeout, this, [this] { tick(); });
}

void Watermark::show(const std::vector<std::string>& specialists, int from_edge, const QWidget& window) {
    window_ = &window;
    QStringList names;
    for (const auto& specialist : specialists)
        if (names.size() < qsizetype(most_names)) names << ui::to_qt(ui::isolated(specialist_name(specialist)));
    const QString joined = names.join(QStringLiteral(", "));
    if (specialists.empty()) {
        // The clock must stop too, since a tick shows the strip again.
        hide();
        clock_.stop();
        names_.clear();
    } else if (!isVisible() || joined != names_ || from_edge != from_edge_) {
        names_ = joined;
        from_edge_ = from_edge;
        tick();
    }
}

void Watermark::take_shape(const QSize& size) {
    if (size == this->size()) return;
    // Comes before the mask, which is cut from rect() at the new size.
    setFixedSize(size);
    // Where nothing blends windows, the corners would be black.
    QPainterPath shape;
    shape.addRoundedRect(rect(), 6, 6);
    setMask(QRegion(shape.toFillPolygon().toPolygon()));
}

void Watermark::tick() {
    renew();
    // The strip hangs at the top of this area, so moving the top moves it. With from_edge_ 100 and
    // no KDE, the top goes 100 + 26 + 16 = 142 above the bottom, which leaves a gap of 8 on either
    // side of the strip.
    QRect screen = free_area(*QGuiApplication::primaryScreen());
    // Where the desktop shows no notifications: only Plasma's come up below.
    if (is_desktop("KDE"))
        screen.setTop(screen.top() + from_edge_);
    else
        screen.setTop(screen.bottom() - from_edge_ - thickness - 2 * gap);
    if (is_desktop("Cinnamon")) screen.setWidth(screen.width() * 3 / 5);  // menus come up at both ends of its panel
    // An empty rectangle meets nothing, so a hidden or minimised window doesn't push the strip
    // aside.
    const QRect window = window_->isVisible() && !window_->isMinimized() ? window_->geometry() : QRect();
    const QRect place = line_place(widest(names_) + 2 * edge, screen, window);
    take_shape(place.size());
    move(place.topLeft());
    QWidget::show();
    raise();
    update();
    // Only the rest of this second: at .250 it waits 750 ms, so delays don't add up.
    clock_.start(1000 - QTime::currentTime().msec());
}

void Watermark::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), QColor(8, 12, 22, 184));
    painter.setFont(letters());
    painter.setPen(QColor(0xe6, 0xed, 0xf7));
    const QRect inside = rect().adjusted(edge, 0, -edge, 0);
    // What the fixed words and the time need is taken off first; in a narrow strip only the names
    // are cut.
    const QString names =
        QFontMetrics(letters()).elidedText(names_, Qt::ElideRight, inside.width() - widest(QString()) + 4);
    const QString time = QDateTime::currentDateTimeUtc().toString(QStringLiteral("HH:mm:ss"));
    painter.drawText(inside, Qt::AlignCenter, line(names, time));
}

}  // namespace qz::desktop
