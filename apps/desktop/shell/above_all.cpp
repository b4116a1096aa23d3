#include "desktop/shell/above_all.h"

#include <QScreen>
#include <algorithm>

#include "display/display.h"
#include "platform/places.h"

namespace qz::desktop {

QRect free_area(const QScreen& screen) {
    const QRect whole = screen.geometry();
    const auto all = platform::monitors();
    const auto monitor = std::ranges::find_if(
        all, [&](const auto& known) { return whole.topLeft() == QPoint(known.area.x, known.area.y); });
    if (monitor == all.end()) return screen.availableGeometry();
    // With several monitors Qt knows of no panels.
    const double scale = screen.devicePixelRatio();
    const auto& [area, work] = std::tie(monitor->area, monitor->work);
    return whole & QRect(whole.x() + int((work.x - area.x) / scale), whole.y() + int((work.y - area.y) / scale),
                         int(work.width / scale), int(work.height / scale));
}

bool is_desktop(std::string_view name) { return platform::variable("XDG_CURRENT_DESKTOP").value_or("").contains(name); }

// GNOME's programs have buttons all over their title bars. On Wayland it doesn't even tell whether the person sees our
// window, so this stands there for the whole session.
bool at_lower_edge() { return is_desktop("GNOME"); }

AboveAll::AboveAll(const QString& title, Qt::WindowFlags more)
    : QWidget(nullptr, Qt::Tool | Qt::FramelessWindowHint | Qt::X11BypassWindowManagerHint | Qt::WindowStaysOnTopHint |
                           Qt::WindowDoesNotAcceptFocus | more) {
    setAttribute(Qt::WA_ShowWithoutActivating);
    setWindowTitle(title);
}

void AboveAll::renew() {
    const auto compositor = platform::compositor();
    const double scale = devicePixelRatioF();
    const bool same = compositor == compositor_ && scale == scale_;
    compositor_ = compositor;
    scale_ = scale;
    if (same || !isVisible()) return;
    hide();
    destroy();
}

}  // namespace qz::desktop
