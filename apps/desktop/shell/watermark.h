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
    void show(const std::vector<std::string>& specialists);  // nobody: it goes

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void take_shape();
    void tick();

    QString names_;
    QTimer clock_;
};

}  // namespace qz::desktop
