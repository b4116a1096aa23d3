// Notes that the desktop shows in a corner of the screen, each about one thing.
#pragma once
#include <QObject>
#include <functional>
#include <map>
#include <string>

namespace qz::desktop {

struct Notification {
    QString title, text;
    std::vector<std::pair<std::string, QString>> buttons;  // name and label; a click beside them is "default"
    std::function<void(const std::string& button)> chosen;
    bool stays = false;  // until it is withdrawn
};

class Notifications : public QObject {
    Q_OBJECT

public:
    // `not_shown` gets each one where the desktop shows none.
    explicit Notifications(std::function<void(const Notification&)> not_shown);
    void show(const std::string& about, Notification notification);  // in place of an earlier one about the same
    void withdraw(const std::string& about);

public Q_SLOTS:
    void button_pressed(uint id, const QString& button);
    void closed(uint id, uint reason);

private:
    struct Shown {
        uint id = 0;  // 0: on its way
        Notification notification;
    };
    void send(const std::string& about, bool as_markup);

    const std::function<void(const Notification&)> not_shown_;
    std::map<std::string, Shown> shown_;
};

}  // namespace qz::desktop
