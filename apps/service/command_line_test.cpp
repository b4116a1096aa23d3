#include "command_line.h"

#include <gmock/gmock.h>

#include "configuration.h"
#include "support/scratch.h"

using namespace testing;
namespace q_service {
namespace {

TEST(CommandLine, The_first_mode_that_applies_counts) {
    const std::pair<std::vector<std::string>, Command> cases[] = {
        {{}, {.mode = Mode::service}},
        {{"--console"}, {.mode = Mode::console}},
        {{"--clipboard", "127.0.0.1:5"}, {Mode::clipboard_helper, "127.0.0.1:5"}},
        {{"--clipboard"}, {.mode = Mode::clipboard_helper}},
        {{"x", "--clipboard", "127.0.0.1:5"}, {.mode = Mode::service}},
        {{"--console", "--desktop", "remove"}, {Mode::desktop_helper, "remove"}},
        {{"--desktop"}, {.mode = Mode::service}},
        {{"--console", "install"}, {.mode = Mode::install}},
        {{"--console", "remove", "--quiet"}, {Mode::remove, "", true}},
        {{"install", "remove"}, {.mode = Mode::service}},
        {{"install", "remove", "--console"}, {.mode = Mode::console}},
        {{"Install"}, {.mode = Mode::service}},
    };
    for (const auto& [arguments, command] : cases) EXPECT_EQ(choose(arguments), command) << PrintToString(arguments);
}

TEST(CommandLine, One_console_host_for_each_state_folder) {
    EXPECT_EQ(console_name("abc"), "Q-Zandrel-Service-Console-ef09e0f4895a251d");
    EXPECT_EQ(console_name("/srv/A"), console_name("/srv/a"));
    EXPECT_NE(console_name("/srv/a"), console_name("/srv/b"));
}

struct Configuration : Test {
    qz::test::ScratchVariable state{"QZ_CLIENT_DIR", "/state"}, control{"QZ_CONTROL_ADDR", std::nullopt},
        name{"QZ_SERVER_NAME", std::nullopt}, certificate{"QZ_SERVER_CERT", std::nullopt},
        key{"QZ_SERVER_SIGN", std::nullopt}, computer{"COMPUTERNAME", "pc"}, harden{"QZ_HARDEN_STATE", std::nullopt};
};

TEST_F(Configuration, Comes_from_the_build_unless_the_environment_says_otherwise) {
    auto built_in = cfg({}, "pipe", {});
    EXPECT_EQ(built_in.control, "localhost:47220");
    EXPECT_EQ(built_in.server_name, "localhost");
    EXPECT_EQ(built_in.server_cert, "/state/control.cert.der");
    EXPECT_EQ(built_in.server_sign, "/state/server.ed25519.pub");
    EXPECT_EQ(built_in.device_key_name, "Q-Zandrel Device");
    EXPECT_EQ(built_in.pipe, "pipe");
    EXPECT_FALSE(built_in.harden_state);

    qz::test::ScratchVariable control("QZ_CONTROL_ADDR", "10.0.0.1:1"), certificate("QZ_SERVER_CERT", "/c"),
        harden("QZ_HARDEN_STATE", "1");
    auto changed = cfg({}, {}, {});
    EXPECT_EQ(changed.control, "10.0.0.1:1");
    EXPECT_EQ(changed.server_name, "localhost") << "the built-in name still counts";
    EXPECT_EQ(changed.server_cert, "/c");
    EXPECT_TRUE(changed.harden_state);
    qz::test::ScratchVariable other("QZ_HARDEN_STATE", "true");
    EXPECT_FALSE(cfg({}, {}, {}).harden_state);
}

TEST(ServerName, Follows_from_the_address) {
    const std::pair<const char*, const char*> names[] = {
        {"desk.example:47220", "desk.example"},
        {"desk.example", "desk.example"},
        {"10.1.2.3:9", "localhost"},
        {"[::1]:9", "[::1]"},
    };
    for (const auto& [control, name] : names) EXPECT_EQ(server_name_for(control), name);
}

}  // namespace
}  // namespace q_service
