// A line above everything on the screen that says who is connected to this PC.
#pragma once
#include <QTimer>
#include <QWidget>
#include <string>
#include <vector>

namespace qz::desktop {

class Watermark : public QWidget {
public:
    Watermark();
    // Nobody: it goes. It stands below `top`, and not over the buttons in the title bar of `window`.
    void show(const std::vector<std::string>& specialists, int top, const QWidget& window);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void take_shape(const QSize& size);
    void tick();

    QString names_;
    int top_ = 0;
    const QWidget* window_ = nullptr;
    QTimer clock_;
};

}  // namespace qz::desktop
