// A line above everything on the screen that says who is connected to this PC.
#pragma once
#include <QTimer>
#include <string>
#include <vector>

#include "desktop/shell/above_all.h"

namespace qz::desktop {

// Where it stands on a screen: beside the window, or at least not over the buttons in its title bar.
QRect line_place(int wanted_width, const QRect& screen, const QRect& window);

class Watermark : public AboveAll {
public:
    Watermark();
    // Nobody: it goes. It keeps so far away from the edge of the screen.
    void show(const std::vector<std::string>& specialists, int from_edge, const QWidget& window);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void take_shape(const QSize& size);
    void tick();

    QString names_;
    int from_edge_ = 0;
    const QWidget* window_ = nullptr;
    QTimer clock_;
};

}  // namespace qz::desktop
