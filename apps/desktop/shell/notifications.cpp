#include "desktop/shell/notifications.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <algorithm>

#include "ui/text.h"

namespace qz::desktop {
namespace {

const QString service = QStringLiteral("org.freedesktop.Notifications"),
              path = QStringLiteral("/org/freedesktop/Notifications");

// Calls the desktop without waiting for it.
void ask(QObject* owner, const char* method, const QVariantList& values,
         std::function<void(const QDBusMessage&)> answered) {
    auto call = QDBusMessage::createMethodCall(service, path, service, QLatin1StringView(method));
    call.setArguments(values);
    auto* waiting = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call, 3000), owner);
    QObject::connect(waiting, &QDBusPendingCallWatcher::finished, owner, [waiting, answered = std::move(answered)] {
        waiting->deleteLater();
        if (answered) answered(waiting->reply());
    });
}

}  // namespace

Notifications::Notifications(std::function<void(const Notification&)> not_shown) : not_shown_(std::move(not_shown)) {
    auto bus = QDBusConnection::sessionBus();
    bus.connect(service, path, service, QStringLiteral("ActionInvoked"), this, SLOT(button_pressed(uint, QString)));
    bus.connect(service, path, service, QStringLiteral("NotificationClosed"), this, SLOT(closed(uint, uint)));
}

void Notifications::show(const std::string& about, Notification notification) {
    shown_[about].notification = std::move(notification);
    ask(this, "GetCapabilities", {}, [this, about](const QDBusMessage& answer) {
        send(about, answer.arguments().value(0).toStringList().contains(QStringLiteral("body-markup")));
    });
}

void Notifications::send(const std::string& about, bool as_markup) {
    const auto found = shown_.find(about);
    if (found == shown_.end()) return;
    const auto& [id, notification] = found->second;
    // A click on the notification itself. Some desktops make a button of it, too, when it has a label.
    QStringList buttons{QStringLiteral("default"), QString()};
    for (const auto& [name, label] : notification.buttons) buttons << ui::to_qt(name) << label;
    QVariantMap hints{{QStringLiteral("desktop-entry"), QStringLiteral("q-zandrel-client")}};
    if (notification.stays) hints[QStringLiteral("urgency")] = QVariant::fromValue(uchar(2));
    const QString text = as_markup ? notification.text.toHtmlEscaped() : notification.text;
    ask(this, "Notify",
        {QStringLiteral("Q-Zandrel"), id, QStringLiteral("q-zandrel"), notification.title, text, buttons, hints, -1},
        [this, about](const QDBusMessage& answer) {
            const auto found = shown_.find(about);
            const uint given = answer.type() == QDBusMessage::ReplyMessage ? answer.arguments().value(0).toUInt() : 0;
            if (found == shown_.end()) {  // withdrawn meanwhile
                if (given) ask(this, "CloseNotification", {given}, {});
            } else if (given) {
                // Two that came together didn't know of each other.
                const uint before = std::exchange(found->second.id, given);
                if (before && before != given) ask(this, "CloseNotification", {before}, {});
            } else {
                not_shown_(shown_.extract(found).mapped().notification);
            }
        });
}

void Notifications::withdraw(const std::string& about) {
    const auto node = shown_.extract(about);
    if (node && node.mapped().id) ask(this, "CloseNotification", {node.mapped().id}, {});
}

void Notifications::button_pressed(uint id, const QString& button) {
    const auto found = std::ranges::find(shown_, id, [](const auto& entry) { return entry.second.id; });
    if (found == shown_.end()) return;
    const auto node = shown_.extract(found);
    if (node.mapped().notification.chosen) node.mapped().notification.chosen(button.toStdString());
}

void Notifications::closed(uint id, uint) {
    std::erase_if(shown_, [&](const auto& entry) { return entry.second.id == id; });
}

}  // namespace qz::desktop
