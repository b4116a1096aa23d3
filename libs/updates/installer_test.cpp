#include "updates/installer.h"

#include <gmock/gmock.h>

#include "diag/tasks.h"
#include "support/run.h"

namespace qz::updates {
namespace {

struct InstallerTest : testing::Test {
    Loop loop;
    lifecycle::InstallationGate gate;
    std::string failure;

    void run(const std::string& script) {
        const auto attempt = gate.begin_auto();
        ASSERT_TRUE(attempt);
        auto process = platform::start(
                           {.program = "/bin/sh", .arguments = {"-c", script}, .environment = {}, .dies_with_us = true})
                           .value();
        spawn(
            loop, "installer",
            watch_installer(gate, {std::move(process), *attempt, []() -> Task<std::string> { co_return "нет места"; }},
                            [this](std::string text) { failure = std::move(text); }));
    }
    bool fails() {
        return test::live_until(loop, [&] { return !failure.empty(); }, 10s, 20ms);
    }
    bool open_again() {
        const auto open = [&] {
            const auto attempt = gate.begin_auto();
            if (attempt) gate.finish_auto(*attempt);
            return attempt.has_value();
        };
        return test::live_until(loop, open, 10s, 20ms);
    }
};

TEST_F(InstallerTest, ThatEndsBeforeTheServiceHasFailed) {
    run("exit 3");
    EXPECT_TRUE(fails());
    EXPECT_EQ(failure,
              "Установщик завершился до остановки службы (3). Обновление не применено\nПричина установщика: нет места");
    EXPECT_TRUE(open_again());
}

TEST_F(InstallerTest, ThatHangsIsEndedAfter20Minutes) {
    run("exec sleep 1000");
    test::live(loop, 1s);
    advance_clock(19min);
    wake_timers(loop);
    EXPECT_FALSE(gate.begin_auto());
    advance_clock(1min);
    EXPECT_TRUE(fails());
    EXPECT_EQ(failure, "установщик не завершился за отведённое время; процесс завершён службой");
    EXPECT_TRUE(open_again());
}

}  // namespace
}  // namespace qz::updates
