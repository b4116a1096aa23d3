// The program's icon beside the clock, with a menu for what is done most.
#pragma once
#include <QMenu>
#include <QSystemTrayIcon>
#include <QTimer>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/clock.h"
#include "text/text.h"

namespace qz::desktop {

// What it shows.
struct TrayFacts {
    std::string number;  // of this PC
    bool in_session = false;
    struct Request {
        std::string id, who, code;  // what there is to say of his check code; without it nobody is let in here
        bool operator==(const Request&) const = default;
    };
    std::optional<Request> request;  // the oldest that waits
    text::Language language = text::language();
    bool operator==(const TrayFacts&) const = default;
};

// What the person does there.
struct TrayActions {
    std::function<void()> open, quit, copy_number;
    std::function<void(const std::string& request, bool allow)> answer;
};

class Tray : public QObject {
    Q_OBJECT

public:
    explicit Tray(TrayActions actions);  // the icon comes once the desktop has a place for it
    // Whether the person finds the icon now: panels come and go. A silent desktop counts as one without.
    void find(std::function<void(bool there)> answered);
    void show(const TrayFacts& facts);
    void say(const QString& title, const QString& text);  // in a balloon at the icon

public Q_SLOTS:
    void look_for_place();

private:
    enum class Place { none, panel, older_panel };
    void ask_for_place(std::function<void(Place)> answered);
    void make(Place place);
    void update_icon();
    void fill_menu();

    const TrayActions actions_;
    TrayFacts facts_;
    QMenu menu_;
    bool outdated_ = false;  // the menu: it has changed under the person's hand
    std::string asked_;      // what the menu asks
    Instant asked_at_;       // since when
    QTimer again_;
    int looks_ = 0;
    std::unique_ptr<QSystemTrayIcon> icon_;
};

}  // namespace qz::desktop
