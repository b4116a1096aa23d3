#include "platform/power.h"

#include <gmock/gmock.h>

#include "support/logind.h"

namespace qz::platform {
namespace {

TEST(Power, Orders_reach_the_system_and_a_refusal_is_told) {
    EXPECT_EQ(request_power(PowerAction::power_off).error().text, "в системе нет диспетчера сеансов");
    test::Logind logind;
    EXPECT_EQ(request_power(PowerAction::lock).error().text, "за этим ПК никто не вошёл");
    logind.sign_in("9", 1000, "anna");
    const std::pair<PowerAction, const char*> orders[] = {{PowerAction::lock, "LockSession"},
                                                          {PowerAction::sign_out, "TerminateSession"},
                                                          {PowerAction::restart, "Reboot"},
                                                          {PowerAction::power_off, "PowerOff"}};
    for (const auto& [action, method] : orders) {
        EXPECT_EQ(logind.asked(method), 0);
        EXPECT_TRUE(request_power(action)) << method;
        EXPECT_EQ(logind.asked(method), 1);
    }
    logind.lock("9", false);
    logind.can_lock(false);
    EXPECT_EQ(request_power(PowerAction::lock), PowerOutcome::unconfirmed);
    logind.refuse("PowerOff", "b");
    EXPECT_EQ(request_power(PowerAction::power_off).error().text, "нет прав");
}

// Cinnamon's screen lock neither hears the system's order nor tells it what it did.
TEST(Power, A_desktop_whose_lock_the_system_does_not_know_is_locked_too) {
    test::Logind logind;
    logind.sign_in("9", geteuid(), "anna");
    logind.can_lock(false);
    test::ScratchDir folder;
    test::ScratchVariable display("DISPLAY", ":987"), desktop("XDG_CURRENT_DESKTOP", "X-Cinnamon"),
        address("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + (folder / "bus").string());
    auto bus = test::start_program("dbus-daemon --session --nofork --address=\"$DBUS_SESSION_BUS_ADDRESS\"");
    logind.await([&] { return exists(folder / "bus"); });
    auto lock = test::start_program(
        "/usr/bin/python3 -m dbusmock --session org.cinnamon.ScreenSaver /org/cinnamon/ScreenSaver "
        "org.cinnamon.ScreenSaver");
    sd_bus* opened = nullptr;
    ASSERT_GE(sd_bus_open_user(&opened), 0);
    const logind::Bus link(opened);
    const auto add = [&](const char* method, const char* takes, const char* gives, const char* code) {
        return sd_bus_call_method(link.get(), "org.cinnamon.ScreenSaver", "/org/cinnamon/ScreenSaver",
                                  "org.freedesktop.DBus.Mock", "AddMethod", nullptr, nullptr, "sssss", "", method,
                                  takes, gives, code) >= 0;
    };
    logind.await([&] { return add("Lock", "s", "", "self.closed = True"); });
    ASSERT_TRUE(add("GetActive", "", "b", "ret = hasattr(self, 'closed')"));
    EXPECT_EQ(request_power(PowerAction::lock), PowerOutcome::done);
    test::end_program(lock);
    test::end_program(bus);
}

}  // namespace
}  // namespace qz::platform
