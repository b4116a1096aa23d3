#include "helpers/launch.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>

#include "platform/identity.h"
#include "support/scratch.h"

using namespace testing;
namespace qz::helpers {
namespace {

// This program is what gets started again here: it then only says how.
const bool is_test_run = [] {
    const char *pass = getenv("QZ_DESK_TOKEN"), *report = getenv("REPORT");
    if (!pass || !report) return true;
    std::ifstream file("/proc/self/cmdline");
    std::string words;
    for (std::string word; std::getline(file, word, '\0');) words += word.substr(word.rfind('/') + 1) + " ";
    const auto value = [](const char* name) { return getenv(name) ? std::string(getenv(name)) : "-"; };
    const auto text = fmt::format("{}pass={} session={} display={} service={}", words, pass, value("QZ_SESSION"),
                                  value("DISPLAY"), value("QZ_SERVICE_CONTROL"));
    (void)!write(open(report, O_WRONLY), text.data(), text.size());
    _exit(0);
}();

struct Helpers : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()}, state{"QZ_CLIENT_DIR", dir.path()},
        display{"DISPLAY", std::nullopt}, service{"QZ_SERVICE_CONTROL", "manager"}, report{"REPORT", dir / "report"};
    const boost::asio::ip::tcp::endpoint address{boost::asio::ip::make_address("127.0.0.1"), 50123};

    Helpers() {
        test::write_text(dir / "report", "");
        platform::pretend_local_system(true);
    }
    ~Helpers() { platform::pretend_local_system(false); }

    static void put_at_console(std::optional<std::uint32_t> user) {
        const platform::Session session{.id = 4, .user = user, .environment = {{"DISPLAY", ":5"}}};
        ASSERT_TRUE(platform::set_sessions(std::array{session}));
    }
    std::string started(Result<platform::Child> child) {
        if (!child) return child.error().text;
        EXPECT_TRUE(child->wait(10s));
        return test::read_text(dir / "report");
    }
};

TEST_F(Helpers, They_run_in_the_persons_session_with_his_rights) {
    put_at_console(geteuid());
    const std::string rest = " 127.0.0.1:50123 pass=0a1b session=4 display=:5 service=-";
    EXPECT_EQ(started(launch_desktop_helper(address, "0a1b")), "qz_helpers_tests --desktop" + rest);
    EXPECT_EQ(started(launch_session_helper(address, "0a1b", Helper::clipboard)),
              "qz_helpers_tests --clipboard" + rest);
}

TEST_F(Helpers, At_the_sign_in_screen_they_run_as_its_own_user) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can";
    put_at_console({});
    EXPECT_THAT(started(launch_desktop_helper(address, "0a1b")), HasSubstr("service=-"));
    platform::pretend_local_system(false);
    EXPECT_EQ(started(launch_desktop_helper(address, "0a1b")), "сеанс не назначен: 5");
    ASSERT_TRUE(platform::set_sessions({}));
    EXPECT_EQ(started(launch_desktop_helper(address, "0a1b")), "нет консольного сеанса");
}

}  // namespace
}  // namespace qz::helpers
