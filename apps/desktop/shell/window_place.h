// Keeps the window where and as it stood last, also when the session ends without a word, and wholly on a screen when
// that is smaller now or has gone.
#pragma once
#include <QTimer>
#include <QWidget>
#include <vector>

namespace qz::desktop {

class WindowPlace : public QObject {
public:
    explicit WindowPlace(QWidget& window);  // moves it there; before it is shown
    ~WindowPlace() override;

    void fit();                    // on the screen where most of it is
    void come_back();              // as the last program left it, but for the keyboard: the person may be typing
    void come_forward(bool calm);  // while the person goes on typing where he was

protected:
    bool eventFilter(QObject* window, QEvent* event) override;

private:
    enum class Stood { closed, behind, in_front, minimized };  // kept by its number
    Stood now() const;
    void save();
    void show_without_keyboard(bool calm);
    QRect on_screen() const;

    QWidget& window_;
    const QSize usual_;
    QRect place_;
    QTimer soon_;
    Stood stood_ = Stood::behind;
    bool calm_ = true;  // no desktop says that it waits
};

// All of the window on the screen next to it; on a smaller screen it is smaller.
QRect within(const QRect& window, const std::vector<QRect>& screens);

}  // namespace qz::desktop
