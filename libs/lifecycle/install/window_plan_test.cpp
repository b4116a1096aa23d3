#include "lifecycle/install/window_plan.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "platform/processes.h"
#include "support/scratch.h"

using namespace testing;

namespace qz::install {
namespace {

using records::RelaunchPlan;
using records::WindowTarget;
using Stage = RelaunchPlan::Stage;

struct WindowPlan : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()}, log{"QZ_CLIENT_DIR", dir / "state"};
    const platform::Path state = dir / "state", marker = state / "launch-windows.once";
    std::vector<platform::Child> open;

    void SetUp() override {
        if (geteuid() != 0) GTEST_SKIP() << "only root's folders count as the machine's";
        create_directories(state);
        const platform::Session session{.user = geteuid(), .logon = 5, .environment = {{"DISPLAY", ":5"}}};
        ASSERT_TRUE(platform::set_sessions(std::array{session}));
    }
    void TearDown() override {
        for (auto& program : open) (void)program.kill();
    }
    void run(const platform::Path& name) {
        const auto program = dir / "programs/Q-Zandrel" / name;
        create_directories(program.parent_path());
        copy_file("/bin/sleep", program, std::filesystem::copy_options::skip_existing);
        auto child = platform::start({.program = program, .arguments = {"60"}});
        ASSERT_TRUE(child) << child.error().text;
        open.push_back(std::move(*child));
    }
    WindowTarget window(std::string_view name, std::uint64_t logon = 5) {
        auto who = platform::window_identity(geteuid()).value();
        who.logon = logon;
        return records::window_target(name, who);
    }
    std::string refusal(const std::optional<WindowTarget>& initiator = {}) {
        const auto plan = plan_windows(state, {2}, initiator);
        return plan ? "" : plan.error().text;
    }
    // As an installation leaves it that was killed when it had closed these windows.
    void leave(std::vector<WindowTarget> windows) {
        RelaunchPlan plan{.nonce = {1}, .original = windows, .planned = windows};
        plan.jobs = records::jobs_for(windows, 0);
        ASSERT_TRUE(write_window_plan(state, plan));
    }
};

TEST_F(WindowPlan, BringsBackWhatIsOpenAndWhatAKilledInstallationHadClosed) {
    run("qzandrel-client");
    run("q-zandrel-admin");
    run("q-zandrel-admin");
    run("q-service");
    run("elsewhere/q-zandrel-client");
    leave({window("q-zandrel-admin"), window("q-zandrel-client", 6)});

    const auto asked = window("q-zandrel-client", 7);
    const auto plan = plan_windows(state, {2}, asked).value();
    EXPECT_THAT(plan.original, UnorderedElementsAre(window("qzandrel-client"), window("q-zandrel-admin"),
                                                    window("q-zandrel-client", 6)))
        << "an installation that is undone leaves the programs under their old names";
    EXPECT_THAT(plan.planned, UnorderedElementsAre(window("q-zandrel-client"), window("q-zandrel-admin"),
                                                   window("q-zandrel-client", 6), asked));

    ASSERT_TRUE(write_window_plan(state, plan));
    EXPECT_EQ(settle_window_plan(state, {3}, Stage::Forward).error().text, "поколение установки изменилось");
    ASSERT_TRUE(settle_window_plan(state, {2}, Stage::Rollback));
    const auto settled = records::read_relaunch_plan(state).value().value();
    EXPECT_EQ(settled.stage, Stage::Rollback);
    EXPECT_EQ(settled.jobs, records::jobs_for(plan.original, plan.created));
    EXPECT_THAT(plan_windows(state, {4}, {}).value().original, SizeIs(2)) << "a settled plan is the service's";
}

TEST_F(WindowPlan, IsRefusedBeforeAnythingIsClosed) {
    EXPECT_EQ(refusal(window("qzandrel-client")), "неверное происхождение initial окна");
    std::vector<WindowTarget> many;
    for (std::uint64_t logon = 1; logon <= records::most_windows; ++logon)
        many.push_back(window("q-zandrel-client", logon));
    leave(many);
    EXPECT_EQ(refusal(many[0]), "");
    EXPECT_EQ(refusal(window("q-zandrel-client", 100)), "initial окно превышает лимит плана");
    run("q-zandrel-admin");
    EXPECT_EQ(refusal(), "слишком много окон для безопасного восстановления");
}

TEST_F(WindowPlan, TakesTheMarkerOfEarlierVersionsAway) {
    for (const auto* text :
         {"notes\n", "q-zandrel-client\n\nqzandrel-admin\n", "q-zandrel-client.exe.exe",
          "q-zandrel-client\nq-zandrel-client\nq-zandrel-client\nq-zandrel-client\nq-zandrel-admin"}) {
        test::write_text(marker, text);
        EXPECT_EQ(refusal(), "неизвестный legacy marker; остановка запрещена") << text;
    }
    test::write_text(marker, "q-zandrel-client.exe\r\nqzandrel-admin\n");
    const auto plan = plan_windows(state, {2}, {}).value();
    EXPECT_NE(test::read_text(marker), "") << "the old service may still be needed";
    ASSERT_TRUE(write_window_plan(state, plan));
    EXPECT_EQ(test::read_text(marker), "");
}

}  // namespace
}  // namespace qz::install
