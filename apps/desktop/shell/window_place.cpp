#include "desktop/shell/window_place.h"

#include <fmt/format.h>

#include <QEvent>
#include <QGuiApplication>
#include <QScreen>
#include <algorithm>
#include <sstream>

#include "desktop/profile/folder.h"
#include "records/state_files.h"

namespace qz::desktop {
namespace {

constexpr int least_width = 120, least_height = 48;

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

QPoint within_reach(const QRect& window, const std::vector<QRect>& screens) {
    const auto nearest = std::ranges::min_element(
        screens, {}, [&](const QRect& screen) { return std::pair(distance(window, screen), -common(window, screen)); });
    if (nearest == screens.end()) return window.topLeft();
    return {std::clamp(window.x(), nearest->left() - window.width() + least_width,
                       nearest->left() + nearest->width() - least_width),
            std::clamp(window.y(), nearest->top(), nearest->top() + nearest->height() - least_height)};
}

WindowPlace::WindowPlace(QWidget& window) : window_(window) {
    soon_.setSingleShot(true);
    soon_.setInterval(500);
    connect(&soon_, &QTimer::timeout, this, [this] { save(); });
    window.installEventFilter(this);

    const auto kept = platform::read_plain_file(file(), 256);
    if (!kept) return;
    std::istringstream words{std::string(as_text(*kept))};
    int x, y, width, height;
    if (!(words >> x >> y >> width >> height)) return;
    if (width < 320 || width > 7680 || height < 240 || height > 4320 || x < -32000 || y < -32000) return;
    std::vector<QRect> screens;
    for (const QScreen* screen : QGuiApplication::screens()) screens.push_back(screen->availableGeometry());
    window.move(within_reach({QPoint(x, y), window.size()}, screens));
}

WindowPlace::~WindowPlace() {
    if (soon_.isActive()) save();
}

bool WindowPlace::eventFilter(QObject*, QEvent* event) {
    const bool placed = event->type() == QEvent::Move || event->type() == QEvent::Show;
    if (placed && window_.isVisible() && !window_.isMinimized() && place_ != window_.geometry()) {
        place_ = window_.geometry();
        soon_.start();
    }
    return false;
}

void WindowPlace::save() {
    if (!platform::make_folders(own_folder())) return;
    (void)secure_state::write(file(),
                              fmt::format("{} {} {} {}", place_.x(), place_.y(), place_.width(), place_.height()));
}

}  // namespace qz::desktop
