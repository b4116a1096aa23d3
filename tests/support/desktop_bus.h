// A person's desktop as programs find it on its message bus: it has a place for tray icons and shows notifications.
#pragma once
#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCall>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <map>

#include "support/program.h"
#include "support/soon.h"

namespace qz::test {

// Starts a message bus of its own and takes the names there under which programs look for
// notifications and a tray. Calls from programs arrive in handleMessage(), which keeps the
// notifications and the icon's owner for the test to look at. They are answered while Qt handles
// events, so a test waits through soon(), as call() does for the icon's own answers. In the other
// direction, press() sends a signal, and menu() and choose() call the program that registered the
// icon.
class DesktopBus : public QDBusVirtualObject {
public:
    struct Notification {
        uint id;
        QString title, text;
        QStringList buttons;  // name, label, ...
    };
    std::vector<Notification> notifications;  // that the person sees
    bool has_panel = true;                    // with a place for icons

    DesktopBus() {
        // With SubPath this one object answers for every path, so both services share
        // handleMessage().
        bus_.registerVirtualObject(QStringLiteral("/"), this, QDBusConnection::SubPath);
        for (const char* name : {"org.freedesktop.Notifications", "org.kde.StatusNotifierWatcher"})
            bus_.registerService(QLatin1StringView(name));
    }
    ~DesktopBus() override {
        // Qt keeps connections by name: if this one stayed, the next DesktopBus would get it back,
        // with its bus gone.
        QDBusConnection::disconnectFromBus(QStringLiteral("desktop"));
        end_program(daemon_.first);
    }
    std::string environment() const { return "DBUS_SESSION_BUS_ADDRESS=" + daemon_.second; }

    // Answers programs until it has happened; false when it takes too long.
    bool soon(const auto& condition) {
        // Qualified, as the bare name would find this method itself.
        return test::soon([&] {
            QCoreApplication::processEvents();
            return bool(condition());
        });
    }

    // The first notification goes when one of its buttons is pressed.
    void press(const char* button) {
        auto signal = QDBusMessage::createSignal(QStringLiteral("/org/freedesktop/Notifications"),
                                                 QStringLiteral("org.freedesktop.Notifications"),
                                                 QStringLiteral("ActionInvoked"));
        // `button` is the name from `buttons`, not the label beside it. There must be a
        // notification, and its number is read before it is erased.
        signal << notifications.front().id << QString::fromUtf8(button);
        notifications.erase(notifications.begin());
        bus_.send(signal);
    }

    bool has_icon() const { return !icon_.isEmpty(); }
    // The entries of the icon's menu, and the numbers to choose them by.
    std::map<QString, int> menu() {
        // From the root entry 0, to any depth (-1), with all properties (an empty list).
        const auto answer = call("GetLayout", {0, -1, QStringList()});
        std::map<QString, int> entries;
        // A good answer holds a revision and the layout. An error or no answer leaves the map
        // empty.
        if (answer.arguments().size() == 2) read(answer.arguments()[1].value<QDBusArgument>(), entries);
        return entries;
    }
    // The menu closes first, as at Plasma's panel.
    void choose(int entry) {
        call("Event", {0, QStringLiteral("closed"), QVariant::fromValue(QDBusVariant(0)), 0u});
        call("Event", {entry, QStringLiteral("clicked"), QVariant::fromValue(QDBusVariant(0)), 0u});
    }

    QString introspect(const QString&) const override {
        return QStringLiteral(
            "<interface name=\"org.kde.StatusNotifierWatcher\">"
            "<property name=\"IsStatusNotifierHostRegistered\" type=\"b\" access=\"read\"/></interface>");
    }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override {
        const QString asked = message.member();
        // False leaves this to Qt, which answers with the help of introspect().
        if (asked == QStringLiteral("Introspect")) return false;
        const QVariantList values = message.arguments();
        QVariantList answer;
        if (asked == QStringLiteral("GetCapabilities")) answer << QStringList{QStringLiteral("body-markup")};
        // The same answer whichever property is asked for.
        if (asked == QStringLiteral("Get")) answer << QVariant::fromValue(QDBusVariant(has_panel));
        // The sender's own address on the bus, to which call() then writes.
        if (asked == QStringLiteral("RegisterStatusNotifierItem")) icon_ = message.service();
        if (asked == QStringLiteral("CloseNotification"))
            std::erase_if(notifications, [&](const auto& shown) { return shown.id == values[0].toUInt(); });
        if (asked == QStringLiteral("Notify")) {
            // Numbers count from 1. The program gets the same number in the answer, to close the
            // notification by.
            notifications.push_back({++last_, values[3].toString(), values[4].toString(), values[5].toStringList()});
            answer << last_;
        }
        // Calls not named above get an empty answer, not an error.
        return bus.send(message.createReply(answer));
    }

private:
    QDBusMessage call(const char* method, const QVariantList& values) {
        auto message = QDBusMessage::createMethodCall(
            icon_, QStringLiteral("/MenuBar"), QStringLiteral("com.canonical.dbusmenu"), QLatin1StringView(method));
        message.setArguments(values);
        const auto answer = bus_.asyncCall(message);
        soon([&] { return answer.isFinished(); });  // it may ask the desktop meanwhile
        return answer.reply();
    }
    // An entry is a number, its properties and the entries below it, and must be read in that
    // order. With "Open" (2) below "File" (1) the map gets Open first, then File; entries without
    // a label, such as separators, are left out. Of equal labels the one read last stays.
    static void read(const QDBusArgument& entry, std::map<QString, int>& entries) {
        int number;
        QVariantMap facts;
        entry.beginStructure();
        entry >> number >> facts;
        entry.beginArray();
        while (!entry.atEnd()) {
            QDBusVariant below;
            entry >> below;
            read(below.variant().value<QDBusArgument>(), entries);
        }
        entry.endArray();
        entry.endStructure();
        if (facts.contains(QStringLiteral("label"))) entries[facts[QStringLiteral("label")].toString()] = number;
    }

    // Stands before `bus_`, which needs the address when it is made.
    std::pair<platform::Child, std::string> daemon_ =  // and its address
        start_and_hear("dbus-daemon --session --nofork --print-address");
    QDBusConnection bus_ =
        QDBusConnection::connectToBus(QString::fromStdString(daemon_.second), QStringLiteral("desktop"));
    QString icon_;
    uint last_ = 0;
};

}  // namespace qz::test
