// What stands above everything on a screen while somebody is connected.
#pragma once
#include <QWidget>
#include <string_view>

class QScreen;

namespace qz::desktop {

QRect free_area(const QScreen& screen);  // without the panels of the desktop
bool is_desktop(std::string_view name);  // "GNOME", "KDE"
bool at_lower_edge();                    // where it lies over nothing that people press; else at the upper one

class AboveAll : public QWidget {
protected:
    explicit AboveAll(const QString& title, Qt::WindowFlags more = {});
    // Call it now and then: older windows vanish when the desktop blends them anew, and are cut at another scale.
    void renew();

private:
    std::uint32_t compositor_ = 0;
    double scale_ = 0;
};

}  // namespace qz::desktop
