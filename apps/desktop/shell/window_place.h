// Keeps the window where it stood last, also when the session ends without a word.
#pragma once
#include <QTimer>
#include <QWidget>
#include <vector>

namespace qz::desktop {

class WindowPlace : public QObject {
public:
    explicit WindowPlace(QWidget& window);  // moves it there; before it is shown
    ~WindowPlace() override;

protected:
    bool eventFilter(QObject* window, QEvent* event) override;

private:
    void save();

    QWidget& window_;
    QRect place_;
    QTimer soon_;
};

// So much of the window stays on the screen next to it that it can be seen and dragged.
QPoint within_reach(const QRect& window, const std::vector<QRect>& screens);

}  // namespace qz::desktop
