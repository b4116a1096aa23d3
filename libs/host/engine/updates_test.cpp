#include "host/engine/updates.h"

#include "support/session.h"

namespace qz::host {
namespace {

using namespace testing;

struct UpdatesTest : test::TwoPcs<> {
    void run_installer(const std::string& script) {
        const auto attempt = pc.gate.begin_auto();
        ASSERT_TRUE(attempt);
        auto process = platform::start(
                           {.program = "/bin/sh", .arguments = {"-c", script}, .environment = {}, .dies_with_us = true})
                           .value();
        pc.host.tasks.spawn(
            "installer",
            watch_installer(pc.host, pc.gate,
                            {.process = std::move(process), .program = Role::Admin, .attempt = *attempt, .reason = [] {
                                 return "нет места";
                             }}));
    }
    // What the specialist's program shows of it in the end.
    std::string failure() {
        std::optional<std::string> note;
        const auto shown = [&] {
            for (const auto& event : test::sent_to(*pc.admin))
                if (const auto* notice = std::get_if<event::UpdateNotice>(&event); notice && notice->state == 5)
                    note = notice->note;
            return note.has_value();
        };
        EXPECT_TRUE(test::live_until(loop, shown, 10s, 20ms));
        return note.value_or("");
    }
    bool open_again() {
        const auto open = [&] {
            const auto attempt = pc.gate.begin_auto();
            if (attempt) pc.gate.finish_auto(*attempt);
            return attempt.has_value();
        };
        return test::live_until(loop, open, 10s, 20ms);
    }
};

TEST_F(UpdatesTest, AnInstallerThatEndsBeforeTheServiceHasFailed) {
    run_installer("exit 3");
    EXPECT_EQ(failure(),
              "Установщик завершился до остановки службы (3). Обновление не применено\nПричина установщика: нет места");
    EXPECT_TRUE(open_again());
    pc.ask(pc.admin, command::UpdateCheck{});
    EXPECT_THAT(failure(), StartsWith("Установщик завершился")) << "also for a program that asks later";
}

TEST_F(UpdatesTest, AnInstallerThatHangsIsEndedAfter20Minutes) {
    run_installer("sleep 1000");
    test::live(loop, 1s);
    pass(19min);
    EXPECT_FALSE(pc.gate.begin_auto());
    pass(1min);
    EXPECT_EQ(failure(), "установщик не завершился за отведённое время; процесс завершён службой");
    EXPECT_TRUE(open_again());
}

}  // namespace
}  // namespace qz::host
