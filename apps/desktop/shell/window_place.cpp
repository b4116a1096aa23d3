/*
 * Restores a window's place and state from a small file and keeps that file up to date. The
 * constructor reads it before the window is shown; the event filter then notes each new place and
 * starts a short timer that saves, and the destructor saves once more. Changes of screens or
 * window state go through fit(), which uses within() to bring all of the window onto one screen.
 * Showing it without the keyboard takes two steps: the window is shown, and the filter puts it in
 * front or behind at its first Expose.
 */
#include "desktop/shell/window_place.h"

#include <fmt/format.h>

#include <QEvent>
#include <QGuiApplication>
#include <QScreen>
#include <QWindow>
#include <algorithm>
#include <sstream>

#include "desktop/profile/folder.h"
#include "display/display.h"
#include "records/state_files.h"

namespace qz::desktop {
namespace {

// The gaps along both axes added up, 0 where the rectangles overlap.
int distance(const QRect& from, const QRect& to) {
    const int across = std::max({to.left() - from.right(), from.left() - to.right(), 0});
    const int down = std::max({to.top() - from.bottom(), from.top() - to.bottom(), 0});
    return across + down;
}
int common(const QRect& a, const QRect& b) {
    const QRect both = a & b;
    return both.width() * both.height();
}

platform::Path file() { return own_file("client_geom.cfg"); }

}  // namespace

QRect within(const QRect& window, const std::vector<QRect>& screens) {
    // The nearest screen wins; among equally near ones, such as two that the window straddles, the
    // one with the larger common area, negated because the least is sought.
    const auto nearest = std::ranges::min_element(
        screens, {}, [&](const QRect& screen) { return std::pair(distance(window, screen), -common(window, screen)); });
    if (nearest == screens.end()) return window;
    // Cutting the size first keeps the upper bounds below from falling under the lower ones, which
    // std::clamp requires. A window of 480x724 kept at x = 5000 goes to 1920 + 1024 - 480 = 2464
    // on a screen 1024 wide that starts at 1920.
    const QSize size = window.size().boundedTo(nearest->size());
    return {QPoint(std::clamp(window.x(), nearest->x(), nearest->x() + nearest->width() - size.width()),
                   std::clamp(window.y(), nearest->y(), nearest->y() + nearest->height() - size.height())),
            size};
}

// The size at this moment is the one that fit() returns to, so the window must have its full size
// already.
WindowPlace::WindowPlace(QWidget& window) : window_(window), usual_(window.size()) {
    soon_.setSingleShot(true);
    // Each move starts the wait again, so a drag is saved once, half a second after it ends.
    soon_.setInterval(500);
    connect(&soon_, &QTimer::timeout, this, [this] {
        if (on_screen().size() != window_.size()) fit();  // dragged to a lower one, or a higher one
        save();
    });
    window.installEventFilter(this);
    const auto follow = [this](QScreen* screen) {
        connect(screen, &QScreen::availableGeometryChanged, this, [this] { fit(); });
    };
    std::ranges::for_each(QGuiApplication::screens(), follow);
    connect(qGuiApp, &QGuiApplication::screenAdded, this, follow);
    connect(qGuiApp, &QGuiApplication::screenRemoved, this, [this] { fit(); }, Qt::QueuedConnection);

    const auto kept = platform::read_plain_file(file(), 256);
    if (!kept) return;
    std::istringstream words{std::string(as_text(*kept))};
    int x, y, width, height;
    if (!(words >> x >> y >> width >> height)) return;
    // Taken before the place is checked, so the state counts even if the place is refused. Without
    // a fifth number it stays `behind`.
    if (int stood; words >> stood && stood >= 0 && stood <= int(Stood::minimized)) stood_ = Stood(stood);
    // The size is only a test of the file and isn't applied. A position too far to the right or
    // below passes, and within() pulls it back.
    if (width < 320 || width > 7680 || height < 240 || height > 4320 || x < -32000 || y < -32000) return;
    window.move(x, y);
    place_ = window.geometry();
}

// The window must still be alive here, since now() asks it.
WindowPlace::~WindowPlace() { save(); }

QRect WindowPlace::on_screen() const {
    std::vector<QRect> screens;
    for (const QScreen* screen : QGuiApplication::screens()) screens.push_back(screen->availableGeometry());
    // With the usual size, not the present one: a window made lower for a small screen grows again
    // on a larger one.
    return within({window_.pos(), usual_}, screens);
}

void WindowPlace::fit() {
    if (window_.isMinimized()) return;  // some desktops would bring it back
    const QRect place = on_screen();
    window_.setFixedSize(place.size());
    if (!place_.isNull()) window_.move(place.topLeft());  // else the desktop finds its first place
}

void WindowPlace::come_back() {
    if (stood_ == Stood::closed) return;
    if (stood_ != Stood::minimized) return show_without_keyboard(true);
    fit();
    window_.showMinimized();
}

void WindowPlace::come_forward(bool calm) {
    if (window_.isVisible() && !window_.isMinimized())
        return platform::put_in_front(std::uint32_t(window_.windowHandle()->winId()));
    // Set before it is shown, because the filter reads it at the first Expose.
    stood_ = Stood::in_front;
    window_.hide();
    show_without_keyboard(calm);
}

void WindowPlace::show_without_keyboard(bool calm) {
    calm_ = calm;
    fit();
    window_.winId();  // Qt heeds the widget's attribute for this only as it makes the window
    QWindow* shown = window_.windowHandle();
    shown->setProperty("_q_showWithoutActivating", true);
    window_.showNormal();
    // Taken back so that later showings may activate the window as usual.
    shown->setProperty("_q_showWithoutActivating", false);
    shown->installEventFilter(this);
}

WindowPlace::Stood WindowPlace::now() const {
    if (!window_.isVisible()) return Stood::closed;
    // Asked after visibility, because Qt counts a minimised window as visible.
    if (window_.isMinimized()) return Stood::minimized;
    return window_.isActiveWindow() ? Stood::in_front : Stood::behind;
}

bool WindowPlace::eventFilter(QObject* object, QEvent* event) {
    QWindow* shown = window_.windowHandle();
    if (object == shown && event->type() == QEvent::Expose && shown->isExposed()) {
        // Only now: as they show it, desktops find a place of their own for a window that doesn't take the keyboard.
        const auto id = std::uint32_t(shown->winId());
        stood_ == Stood::in_front ? platform::put_in_front(id) : window_.lower();
        if (calm_) platform::calm(id);
        // Once for each showing: otherwise every later Expose would lower or raise the window
        // again.
        shown->removeEventFilter(this);
    }
    if (object != &window_) return false;
    if (event->type() == QEvent::WindowStateChange) fit();  // its monitor may have gone while it was minimised
    const bool placed = event->type() == QEvent::Move || event->type() == QEvent::Show;
    // Geometry reported while hidden or minimised is left out, so place_ keeps the last ordinary
    // place.
    if (placed && window_.isVisible() && !window_.isMinimized() && place_ != window_.geometry()) {
        place_ = window_.geometry();
        soon_.start();
    }
    return false;
}

// If no place was ever noted, this writes "0 0 0 0" and the state; the next start takes the state
// and refuses the place, as a width of 0 is under 320.
void WindowPlace::save() {
    if (!platform::make_folders(own_folder())) return;
    (void)secure_state::write(
        file(), fmt::format("{} {} {} {} {}", place_.x(), place_.y(), place_.width(), place_.height(), int(now())));
}

}  // namespace qz::desktop
