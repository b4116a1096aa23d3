#include "platform/sessions.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "platform/processes.h"
#include "support/scratch.h"

using namespace testing;
namespace qz::platform {
namespace {

struct Sessions : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()}, display{"DISPLAY", ":77"},
        key{"XAUTHORITY", std::nullopt}, service{"QZ_SERVICE_CONTROL", std::nullopt}, given{"QZ_SESSION", std::nullopt};
};

TEST_F(Sessions, Without_a_table_the_display_of_the_environment_is_the_console) {
    const auto console = console_session();
    ASSERT_TRUE(console);
    EXPECT_EQ(console->display(), ":77");
    EXPECT_EQ(console->user, geteuid());
    EXPECT_EQ(console->desktop(), "Default");
    EXPECT_NE(console->logon, 0u);
    EXPECT_EQ(own_session(), console->id);
    {
        test::ScratchVariable started("QZ_SERVICE_CONTROL", "x");
        EXPECT_EQ(own_session(), 0u) << "services have no screen";
    }
    test::ScratchVariable none("DISPLAY", std::nullopt);
    EXPECT_FALSE(console_session());
    EXPECT_EQ(own_session(), 0u);
}

TEST_F(Sessions, The_table_says_who_is_where) {
    Session first{.id = 3, .user = 1000, .logon = 11, .console = false, .environment = {{"DISPLAY", ":77"}}};
    Session second{.id = 4, .logon = 12, .environment = {{"DISPLAY", ":78"}}};
    ASSERT_TRUE(set_sessions(std::array{first, second}));
    EXPECT_THAT(sessions(), ElementsAre(first, second));
    EXPECT_EQ(console_session(), second);
    EXPECT_EQ(second.desktop(), "Winlogon") << "nobody is logged on";
    EXPECT_EQ(session_of_user(1000), first);
    EXPECT_FALSE(session_of_user(1001));
    EXPECT_EQ(own_session(), 3u) << "by its display";
    const test::ScratchVariable started_from_a_panel("DISPLAY", ":78.0");
    EXPECT_EQ(own_session(), 4u);
    {
        const test::ScratchVariable just_started("DISPLAY", ":79");
        EXPECT_EQ(own_session(), 0u);
        ASSERT_TRUE(set_sessions(std::array{first, second, Session{.id = 5, .user = geteuid(), .logon = 13}}));
        EXPECT_EQ(own_session(), 5u) << "the only one of ours whose display isn't known yet";
    }

    second.user = 1000;
    second.locked = true;
    ASSERT_TRUE(set_sessions(std::array{first, second}));
    EXPECT_EQ(session_of_user(1000), second) << "the console comes first";
    EXPECT_EQ(second.desktop(), "Winlogon");
    ASSERT_TRUE(set_sessions({}));
    EXPECT_FALSE(console_session()) << "everybody has logged off";
}

TEST_F(Sessions, A_program_started_in_a_session_knows_it) {
    std::vector<std::string> environment{"A=1", "DISPLAY=:1"};
    append_session(environment, {.id = 5, .environment = {{"DISPLAY", ":9"}}});
    EXPECT_THAT(environment, ElementsAre("A=1", "DISPLAY=:9", "QZ_SESSION=5"));
    test::ScratchVariable started("QZ_SESSION", "5"), service("QZ_SERVICE_CONTROL", "x");
    EXPECT_EQ(own_session(), 5u);
}

TEST(BootId, Is_the_same_until_the_next_start) {
    EXPECT_EQ(boot_id().value(), boot_id().value());
    EXPECT_NE(boot_id().value(), ByteArray<16>{});
}

}  // namespace
}  // namespace qz::platform
