#include "lifecycle/windows.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/processes.h"
#include "support/scratch.h"
#include "support/soon.h"

namespace qz::lifecycle {
namespace {

struct Windows : testing::Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()};
    const platform::Path client = dir / "programs/Q-Zandrel/q-zandrel-client", report = dir / "report";

    static void log_on(std::uint64_t logon) {
        const platform::Session session{.user = geteuid(), .logon = logon, .environment = {{"DISPLAY", ":5"}}};
        ASSERT_TRUE(platform::set_sessions(std::array{session}));
    }
    // A window that only says how it was started.
    void install() {
        test::write_text(client, "#!/bin/sh\necho \"$DISPLAY $HOME $QZ_PLATFORM_ROOT.\" > " + report.string() + "\n");
        chmod(client.c_str(), 0755);
    }
    std::string reported() {
        test::soon([&] { return test::read_text(report).ends_with('\n'); });
        return test::read_text(report);
    }
};

TEST_F(Windows, OpenForThePersonWhoIsLoggedOn) {
    ASSERT_TRUE(platform::set_sessions({}));
    EXPECT_EQ(open_client_window().error().text, "нет консольного сеанса");
    log_on(1);
    EXPECT_EQ(open_client_window().error().text, "q-zandrel-client не найден рядом со службой");
    install();
    ASSERT_TRUE(open_client_window());
    EXPECT_EQ(reported(), ":5 " + platform::find_user(geteuid())->home.string() + " .\n");
}

TEST_F(Windows, OpenForNobodyElse) {
    install();
    log_on(1);
    const auto who = *platform::window_identity(geteuid());
    EXPECT_EQ(launch_window_for("/bin/true", who).error().text,
              "путь восстановления не входит в установленный allowlist");
    log_on(2);
    EXPECT_EQ(launch_window_for(client, who).error().text,
              "происхождение пользовательского сеанса изменилось или не проверено");
    ASSERT_TRUE(platform::set_sessions({}));
    EXPECT_EQ(launch_window_for(client, who).error().text, "исходный пользовательский сеанс недоступен");
    EXPECT_FALSE(exists(report));
}

}  // namespace
}  // namespace qz::lifecycle
