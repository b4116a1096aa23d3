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

}  // namespace
}  // namespace qz::platform
