#include "lifecycle/registration.h"

#include <gtest/gtest.h>

#include "base/product.h"
#include "support/scratch.h"

namespace qz::lifecycle {
namespace {

TEST(Registration, KnowsTheServiceUnderItsNames) {
    for (const auto* name :
         {"q-service", "qzandrel-client-service", ".qz-pending-delete-0123456789abcdef0123456789abcdef-q-service"})
        EXPECT_TRUE(service_image_name(name)) << name;
    for (const auto* name : {"q-service2", ".qz-pending-delete-0-q-zandrel-client", "q-zandrel-client", ""})
        EXPECT_FALSE(service_image_name(name)) << name;
    EXPECT_TRUE(ours_path("/opt/Q-Zandrel/q-service", "/opt/Q-Zandrel"));
    EXPECT_FALSE(ours_path("/opt/Q-Zandrel/.qz-pending-delete-0-q-service", "/opt/Q-Zandrel"));
    EXPECT_FALSE(ours_path("/opt/Other/q-service", "/opt/Q-Zandrel"));
}

TEST(Registration, FindsTheProgramOfACommandLine) {
    const std::pair<const char*, const char*> cases[] = {{" \"/opt/a b/q\" --x ", "/opt/a b/q"},
                                                         {"\"/opt/a b", "/opt/a b"},
                                                         {"/opt/q --x", "/opt/q"},
                                                         {"/opt/q", "/opt/q"},
                                                         {" ", ""}};
    for (const auto& [command, program] : cases) EXPECT_EQ(service_binary_path(command), program) << command;
    EXPECT_EQ(exact_quoted_image("\"/opt/a b/q\""), "/opt/a b/q");
    for (const auto* command : {"", "\"", "\"\"", "/opt/q", "\"/opt/q\" ", "\"/opt/q\" \"x\""})
        EXPECT_FALSE(exact_quoted_image(command)) << command;
}

TEST(Registration, IsOursOnlyWhenAllOfItIs) {
    const platform::ServiceConfig ours{.command = "\"/opt/Q/q-service\"", .account = "localsystem"};
    EXPECT_EQ(*classify_registration(ours, "/opt/Q"), "/opt/Q/q-service");

    const auto refusal = [&](auto change) {
        auto other = ours;
        change(other);
        return classify_registration(other, "/opt/Q").error().text;
    };
    EXPECT_EQ(refusal([](auto& other) { other.command = "\"/opt/R/q-service\""; }),
              "служба работает не из целевого установленного образа");
    EXPECT_EQ(refusal([](auto& other) { other.type = 0x20; }),
              "тип регистрации не OWN_PROCESS; восстановление запрещено");
    EXPECT_EQ(refusal([](auto& other) { other.account = "SYSTEM"; }),
              "регистрация не LocalSystem; восстановление запрещено");
    EXPECT_EQ(refusal([](auto& other) { other.command += " --x"; }),
              "путь регистрации не является точным quoted путём; восстановление запрещено");
}

TEST(Registration, TellsWhetherTheServiceIsInstalled) {
    const test::ScratchDir dir;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", dir.path()), state("QZ_CLIENT_DIR", std::nullopt);
    EXPECT_FALSE(service_installed());
    EXPECT_EQ(registered_program().value(), std::nullopt);
    // Of an earlier version
    ASSERT_TRUE(platform::create_service("QZandrelClient", {.command = "\"/opt/a b/q-service\""}));
    EXPECT_FALSE(service_installed());
    EXPECT_EQ(registered_program().value(), "/opt/a b/q-service");
    ASSERT_TRUE(platform::create_service("QService", {.command = "\"/opt/a b/qzandrel-client-service\""}));
    EXPECT_FALSE(service_installed());
    ASSERT_TRUE(platform::configure_service("QService", {.command = "\"/opt/a b/q-service\""}));
    EXPECT_TRUE(service_installed());
}

TEST(Registration, TellsTheVersionOfTheServiceThatThisPcHas) {
    test::ScratchDir dir;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", dir.path());
    const auto enrol = [](std::string_view name, const Path& program) {
        ASSERT_TRUE(platform::create_service(name, {.command = '"' + program.native() + "\" --x"}));
    };
    EXPECT_EQ(service_state(), ServiceState{ServiceState::not_registered});
    enrol("QZandrelClient", "/opt/Q-Zandrel/qzandrel-client-service");
    EXPECT_EQ(service_state(), ServiceState{ServiceState::older_program});
    enrol("QZandrelService", "/bin/true");
    EXPECT_EQ(service_state(), ServiceState{ServiceState::unknown});
    enrol("QService", platform::own_image());
    EXPECT_EQ(service_state(), (ServiceState{ServiceState::current, std::string(product::version)}));
}

}  // namespace
}  // namespace qz::lifecycle
