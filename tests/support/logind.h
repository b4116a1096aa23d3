// A system bus of the test's own, with a logind that knows the people it is told about and only notes down what it is
// asked to do.
#pragma once
#include "base/clock.h"
#include "platform/linux/system_bus.h"
#include "support/program.h"
#include "support/scratch.h"
#include "support/soon.h"

namespace qz::test {

class Logind {
public:
    Logind() {
        if (!soon(known)) std::abort();
        can_lock(true);
    }
    ~Logind() {
        end_program(logind_);
        end_program(bus_);
    }

    // Signs somebody in at the PC's own screen.
    void sign_in(const char* session, std::uint32_t user, const char* name) {
        mock("AddSession", "ssusb", session, "seat0", user, name, 1);
    }
    void show_sign_in_screen(const char* session, std::uint32_t user) {
        sign_in(session, user, "greeter");
        set(path(session).c_str(), platform::logind::of_session, "Class", "s", "greeter");
    }
    void sign_in_to_text_console(const char* session, std::uint32_t user, const char* name) {
        sign_in(session, user, name);
        set(path(session).c_str(), platform::logind::of_session, "Type", "s", "tty");
    }
    // Nobody is at the screen then.
    void sign_out(const char* session) {
        mock("RemoveObject", "s", path(session).c_str());
        bring_to_screen("");
    }
    void bring_to_screen(const char* session) {
        set(seat, "org.freedesktop.login1.Seat", "ActiveSession", "(so)", session,
            *session ? path(session).c_str() : "/");
    }
    void lock(const char* session, bool on) {
        set(path(session).c_str(), platform::logind::of_session, "LockedHint", "b", int(on));
    }
    // Whether the desktops have a screen lock.
    void can_lock(bool on) {
        mock("AddMethod", "sssss", platform::logind::manager, "LockSession", "s", "",
             on ? "objects['/org/freedesktop/login1/session/' + args[0]].UpdateProperties("
                  "'org.freedesktop.login1.Session', {'LockedHint': dbus.Boolean(True)})"
                : "");
    }
    void refuse(const char* method, const char* types) {
        mock("AddMethod", "sssss", platform::logind::manager, method, types, "",
             "raise dbus.exceptions.DBusException('no', name='org.freedesktop.DBus.Error.AccessDenied')");
    }
    // How often it was asked to.
    int asked(const char* method) {
        sd_bus_message* answer = nullptr;
        const auto bus = platform::logind::connect();
        sd_bus_call_method(bus.get(), platform::logind::name, platform::logind::root, mocks, "GetMethodCalls", nullptr,
                           &answer, "s", method);
        const platform::logind::Message calls(answer);
        int count = 0;
        if (answer) sd_bus_message_enter_container(answer, 'a', "(tav)");
        while (answer && sd_bus_message_skip(answer, "(tav)") > 0) ++count;
        return count;
    }
    static void await(auto condition) {
        for (int i = 0; !condition(); ++i, std::this_thread::sleep_for(10ms))
            if (i == 1000) std::abort();
    }

private:
    static constexpr auto mocks = "org.freedesktop.DBus.Mock", seat = "/org/freedesktop/login1/seat/seat0";

    static std::string path(const char* session) { return std::string("/org/freedesktop/login1/session/") + session; }
    static bool known() {
        const auto bus = platform::logind::connect();
        return bus && sd_bus_call_method(bus.get(), platform::logind::name, platform::logind::root,
                                         platform::logind::manager, "ListSessions", nullptr, nullptr, "") >= 0;
    }
    static void call(const char* object, const char* interface, const char* method, const char* types,
                     auto... arguments) {
        const auto bus = platform::logind::connect();
        sd_bus_error error = SD_BUS_ERROR_NULL;
        sd_bus_call_method(bus.get(), platform::logind::name, object, interface, method, &error, nullptr, types,
                           arguments...);
        if (error.message) throw std::runtime_error(error.message);
    }
    static void mock(const char* method, const char* types, auto... arguments) {
        call(platform::logind::root, mocks, method, types, arguments...);
    }
    static void set(const char* object, const char* interface, const char* property, const char* type, auto... value) {
        call(object, "org.freedesktop.DBus.Properties", "Set", "ssv", interface, property, type, value...);
    }

    ScratchDir folder_;
    ScratchVariable address_{"DBUS_SYSTEM_BUS_ADDRESS", "unix:path=" + (folder_ / "bus").string()};
    platform::Child bus_ =
        start_and_hear("dbus-daemon --session --nofork --print-address --address=\"$DBUS_SYSTEM_BUS_ADDRESS\"").first;
    platform::Child logind_ = start_program("/usr/bin/python3 -m dbusmock --system --template logind");
};

}  // namespace qz::test
