/*
 * Keeps an icon in the desktop's notification area, with a tooltip and menu drawn from the facts
 * last handed to show(), and passes clicks back through the actions. The constructor fills the
 * menu and starts an asynchronous search: D-Bus is asked for a panel, then X11 for an older one,
 * and the answer either makes the icon or arms a timer for another look. Until there is an icon,
 * facts and menu are kept up all the same, so making it only has to attach them. The menu is
 * rebuilt whole on a change, but never while it is open.
 */
#include "desktop/shell/tray.h"

#include <xcb/xcb.h>

#include <QDBusConnection>
#include <QDBusError>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QGuiApplication>
#include <QPainter>

#include "diag/log.h"
#include "ui/icon.h"
#include "ui/labels.h"

namespace qz::desktop {
namespace {

using ui::to_qt;

// Looks by the timer are a second or more apart, so they go on for about a minute; the D-Bus
// signal can still prompt one later.
constexpr int most_looks = 60;
// A request must have stood in the menu this long before a click there answers it; a sooner click
// opens the window instead.
constexpr auto first_look = 3s;
const QString watcher = QStringLiteral("org.kde.StatusNotifierWatcher");

// Drawn afresh at each size, so that small panels get sharp lines instead of a scaled picture.
// During a session a red dot fills the top right quarter: at side 16 it is 8 wide and starts at x
// = 8.
QIcon picture(bool in_session) {
    QIcon icon;
    for (const int side : {16, 20, 24, 32, 48}) {
        QPixmap pixmap(side, side);
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        painter.setRenderHint(QPainter::Antialiasing);
        const QColor blue(0x19, 0x85, 0xd8);  // seen on light and dark panels
        ui::draw_icon(painter, QRectF(0, 0, side, side), ui::Icon::monitor, blue);
        if (in_session) {
            painter.setPen(Qt::NoPen);
            painter.setBrush(QColor(0xe0, 0x4a, 0x3f));
            painter.drawEllipse(QRectF(side / 2.0, 0, side / 2.0, side / 2.0));
        }
        icon.addPixmap(pixmap);
    }
    return icon;
}

// Panels that know nothing of D-Bus own this selection.
bool has_older_panel() {
    auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    // Null when Qt doesn't run on X11, as on Wayland, where this selection can't be asked for.
    if (!x11) return false;
    xcb_connection_t* link = x11->connection();
    constexpr std::string_view name = "_NET_SYSTEM_TRAY_S0";
    // xcb hands out replies from malloc, and null on failure, so they are owned with free.
    const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&free)> atom(
        xcb_intern_atom_reply(link, xcb_intern_atom(link, 0, name.size(), name.data()), nullptr), &free);
    if (!atom) return false;
    const std::unique_ptr<xcb_get_selection_owner_reply_t, decltype(&free)> owner(
        xcb_get_selection_owner_reply(link, xcb_get_selection_owner(link, atom->atom), nullptr), &free);
    // A reply comes even when nobody owns the selection; the owner in it is then 0.
    return owner && owner->owner;
}

}  // namespace

Tray::Tray(TrayActions actions) : actions_(std::move(actions)) {
    again_.setSingleShot(true);
    connect(&again_, &QTimer::timeout, this, &Tray::look_for_place);
    // A panel that starts late announces itself here, which brings a look even after the timer has
    // given up.
    QDBusConnection::sessionBus().connect(watcher, QStringLiteral("/StatusNotifierWatcher"), watcher,
                                          QStringLiteral("StatusNotifierHostRegistered"), this, SLOT(look_for_place()));
    // Only what has changed: a panel that shows the menu itself says first that it is closed, then what was pressed.
    connect(
        &menu_, &QMenu::aboutToHide, this,
        [this] {
            if (outdated_) fill_menu();
        },
        Qt::QueuedConnection);
    fill_menu();
    look_for_place();
}

// Returns at once; `answered` is called later from the event loop, after a second at most on the
// D-Bus side. The waiting object belongs to the tray, so if the tray goes first, no answer comes.
void Tray::ask_for_place(std::function<void(Place)> answered) {
    auto question =
        QDBusMessage::createMethodCall(watcher, QStringLiteral("/StatusNotifierWatcher"),
                                       QStringLiteral("org.freedesktop.DBus.Properties"), QStringLiteral("Get"));
    question << watcher << QStringLiteral("IsStatusNotifierHostRegistered");
    auto* waiting = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(question, 1000), this);
    connect(waiting, &QDBusPendingCallWatcher::finished, this, [waiting, answered = std::move(answered)] {
        // Not a plain delete: this runs inside the object's own signal.
        waiting->deleteLater();
        const QDBusPendingReply<QDBusVariant> there = *waiting;
        // Qt asks again while it makes the icon, and the window would stand still until a silent desktop answers.
        if (there.error().type() == QDBusError::NoReply) return answered(Place::none);
        if (there.isValid() && there.value().variant().toBool()) return answered(Place::panel);
        // Reached when the watcher says no or the call fails otherwise, for example because no
        // such service is on the bus.
        answered(has_older_panel() ? Place::older_panel : Place::none);
    });
}

// Without an icon the answer comes inside this call, else later: callers must cope with both.
void Tray::find(std::function<void(bool)> answered) {
    if (!icon_) return answered(false);
    ask_for_place([answered = std::move(answered)](Place place) { answered(place != Place::none); });
}

// Qt looks for a place only when the first icon is made: before there is one, none may be.
void Tray::look_for_place() {
    if (icon_) return;
    ask_for_place([this](Place place) {
        // Asked again because the timer and the signal may each have a question under way; the
        // second answer must not replace the icon made by the first.
        if (icon_) return;
        if (place != Place::none) return make(place);
        // Looks 1 to 59 arm the timer again and the 60th writes the log line. Later ones, from the
        // signal, count on past 60 and do neither.
        if (++looks_ < most_looks) again_.start(1000);
        if (looks_ == most_looks) diag("Значок не показан: у рабочего стола нет области уведомлений");
    });
}

void Tray::make(Place place) {
    icon_ = std::make_unique<QSystemTrayIcon>();
    // The icon doesn't own the menu. menu_ is declared before icon_, so the icon is destroyed
    // first and never points to a dead menu.
    icon_->setContextMenu(&menu_);
    connect(icon_.get(), &QSystemTrayIcon::activated, this, [this](QSystemTrayIcon::ActivationReason reason) {
        if (reason == QSystemTrayIcon::Trigger || reason == QSystemTrayIcon::DoubleClick) actions_.open();
    });
    // At newer panels Qt takes a press on any program's notification for one on its own.
    if (place == Place::older_panel)
        connect(icon_.get(), &QSystemTrayIcon::messageClicked, this, [this] { actions_.open(); });
    update_icon();
    icon_->show();
}

void Tray::show(const TrayFacts& facts) {
    // Equal facts change nothing, so this may be called often. The language is one of the facts,
    // so a change of it alone renews the words.
    if (std::exchange(facts_, facts) == facts) return;
    outdated_ = menu_.isVisible();
    if (!outdated_) fill_menu();
    update_icon();
}

void Tray::update_icon() {
    if (!icon_) return;
    icon_->setIcon(picture(facts_.in_session));
    icon_->setToolTip(to_qt(facts_.in_session ? std::string(text::tr("Q-Zandrel Client — идёт сеанс"))
                            : !facts_.number.empty()
                                ? text::format("Q-Zandrel Client — номер {}", ui::group_number(facts_.number))
                                : "Q-Zandrel Client"));
}

void Tray::fill_menu() {
    const auto add = [&](const std::string& words, std::function<void()> action) {
        // Qt takes a single & for a shortcut mark: "A&B" must go in as "A&&B" to be shown as it
        // is.
        QAction* entry = menu_.addAction(to_qt(words).replace(u'&', QStringLiteral("&&")));
        // An entry without an action is a greyed line of plain information.
        entry->setEnabled(action != nullptr);
        if (action) connect(entry, &QAction::triggered, this, action);
    };
    const auto known = [&](std::function<void()> action) { return facts_.number.empty() ? nullptr : action; };
    menu_.clear();
    outdated_ = false;
    add(facts_.number.empty() ? std::string(text::tr("Номер ещё не выдан"))
                              : text::format("Номер {}", ui::group_number(facts_.number)),
        nullptr);
    add(std::string(text::tr("Копировать номер")), known(actions_.copy_number));
    if (const auto& request = facts_.request) {
        // Panels that show the menu themselves change it under the person's hand: he may have meant what stood there.
        const std::string asks = request->id + request->code;
        // The time starts anew only for another id or code; a rebuild for any other reason leaves
        // it running. A code that arrives late restarts it, because the entry that allows appears
        // only then.
        if (std::exchange(asked_, asks) != asks) asked_at_ = Clock::now();
        // The id is copied, so a click answers the request this menu was built for, whatever
        // facts_ holds by then.
        const auto answer = [this, id = request->id](bool allow) {
            // The age is taken at the click: 2 s after the request appeared the window opens,
            // after 4 s the answer is given.
            return
                [this, id, allow] { elapsed(asked_at_) < first_look ? actions_.open() : actions_.answer(id, allow); };
        };
        add(text::format("Запрос: {}", request->who), nullptr);
        if (!request->code.empty()) add(request->code, nullptr);
        menu_.addSeparator();
        if (!request->code.empty()) add(std::string(text::tr("Разрешить подключение")), answer(true));
        add(std::string(text::tr("Отклонить подключение")), answer(false));
    }
    menu_.addSeparator();
    add(std::string(text::tr("Открыть Q-Zandrel Client")), actions_.open);
    add(std::string(text::tr("Закрыть окно (служба остаётся)")), actions_.quit);
}

void Tray::say(const QString& title, const QString& text) {
    if (icon_) icon_->showMessage(title, text, QSystemTrayIcon::Information);
}

}  // namespace qz::desktop
