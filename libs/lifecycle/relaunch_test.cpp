#include "lifecycle/relaunch.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "lifecycle/installation_gate.h"
#include "platform/sessions.h"
#include "records/install_journal.h"
#include "records/relaunch_plan.h"
#include "support/scratch.h"
#include "support/soon.h"

using namespace testing;

namespace qz::lifecycle {
namespace {

using records::InstallJournal;
using records::RelaunchPlan;
using records::WindowTarget;
using Job = RelaunchPlan::Job;
using Phase = Job::Phase;
using Stage = RelaunchPlan::Stage;

constexpr std::uint32_t daemon_user = 1;  // has an account on every PC

struct Relaunch : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()}, log{"QZ_CLIENT_DIR", dir / "state"};
    const platform::Path state = dir / "state", folder = dir / "programs/Q-Zandrel", opened = dir / "opened";
    WindowTarget first, second;

    void SetUp() override {
        if (geteuid() != 0) GTEST_SKIP() << "only root's folders count as the machine's, and only root acts for others";
        create_directories(state);
        create_directories(opened);
        chmod(dir.path().c_str(), 0755);
        chmod(opened.c_str(), 01777);
        for (const auto* name : {"q-zandrel-client", "q-zandrel-admin"}) install(name);
        const platform::Session sessions[] = {
            {.id = 1, .user = geteuid(), .logon = 5, .environment = {{"DISPLAY", ":5"}}},
            {.id = 2, .user = daemon_user, .logon = 6, .console = false, .environment = {{"DISPLAY", ":6"}}}};
        ASSERT_TRUE(platform::set_sessions(sessions));
        first = records::window_target("q-zandrel-client", *platform::window_identity(sessions[0]));
        second = records::window_target("q-zandrel-admin", *platform::window_identity(sessions[1]));
    }
    // A window that only leaves a file named after its person, display and program.
    void install(const std::string& name) {
        test::write_text(folder / name,
                         "#!/bin/sh\nmktemp " + opened.native() + "/$(id -u)$DISPLAY-$(basename $0).XXXX\n");
        chmod((folder / name).c_str(), 0755);
    }
    // Without the endings that make their names unique.
    std::multiset<std::string> windows(std::size_t count) {
        test::soon([&] { return test::names_in(opened).size() >= count; });
        std::multiset<std::string> names;
        for (const auto& name : test::names_in(opened)) names.insert(name.substr(0, name.size() - 5));
        return names;
    }
    RelaunchPlan plan(std::vector<WindowTarget> original, std::vector<WindowTarget> planned) {
        const std::uint64_t now = unix_seconds();
        return {.nonce = {7},
                .created = now,
                .original = std::move(original),
                .planned = planned,
                .jobs = records::jobs_for(planned, now)};
    }
    void put(const RelaunchPlan& plan) { ASSERT_TRUE(write_relaunch_plan(state, plan)); }
    void end_installation(InstallJournal::Phase phase, std::uint8_t nonce = 7) {
        ASSERT_TRUE(records::write_install_journal(state, {.nonce = {nonce}, .phase = phase}));
    }
    RelaunchPlan now() { return records::read_relaunch_plan(state).value().value(); }
    std::vector<Phase> phases() {
        std::vector<Phase> all;
        for (const auto& job : now().jobs) all.push_back(job.phase);
        return all;
    }
};

TEST_F(Relaunch, Gives_everybody_his_own_windows_back_once) {
    EXPECT_EQ(relaunch_windows(state), false) << "there is no plan";
    put(plan({first, second}, {first, second}));
    EXPECT_EQ(relaunch_windows(state), true) << "nobody knows how the installation ends";
    end_installation(InstallJournal::Phase::Committed, 8);
    EXPECT_EQ(relaunch_windows(state), true) << "that was another one";
    EXPECT_EQ(now().stage, Stage::Prepared);

    end_installation(InstallJournal::Phase::Committed);
    EXPECT_EQ(relaunch_windows(state), false);
    EXPECT_EQ(now().stage, Stage::Forward);
    EXPECT_THAT(phases(), ElementsAre(Phase::Spawned, Phase::Spawned));
    EXPECT_THAT(windows(2), ElementsAre("0:5-q-zandrel-client", "1:6-q-zandrel-admin"));
    const auto done = now();
    EXPECT_EQ(relaunch_windows(state), false);
    EXPECT_EQ(now(), done);
}

TEST_F(Relaunch, Opens_what_was_open_when_the_installation_is_undone) {
    put(plan({first, second}, {second}));
    end_installation(InstallJournal::Phase::RolledBack);
    EXPECT_EQ(relaunch_windows(state), false);
    EXPECT_THAT(windows(2), SizeIs(2));
    EXPECT_EQ(now().stage, Stage::Rollback);
}

TEST_F(Relaunch, Never_repeats_a_start_that_may_have_worked) {
    auto interrupted = plan({first, second}, {first, second});
    interrupted.stage = Stage::Forward;
    interrupted.jobs[0].phase = Phase::Claimed;
    interrupted.jobs[0].tries = 1;
    put(interrupted);
    EXPECT_EQ(relaunch_windows(state), false);
    EXPECT_THAT(phases(), ElementsAre(Phase::Stopped, Phase::Spawned));
    EXPECT_THAT(windows(1), ElementsAre("1:6-q-zandrel-admin"));
}

TEST_F(Relaunch, Waits_for_the_installer_and_for_the_program_but_not_for_ever) {
    auto waiting = plan({first, second}, {first, second});
    waiting.stage = Stage::Forward;
    waiting.jobs[1].next += 60;
    put(waiting);
    {
        const auto installer = take_install_lock(folder);
        ASSERT_TRUE(installer);
        EXPECT_EQ(relaunch_windows(state), true);
    }
    remove(folder / "q-zandrel-client");
    EXPECT_EQ(relaunch_windows(state), true);
    EXPECT_EQ(now(), waiting);
    install("q-zandrel-client");
    EXPECT_EQ(relaunch_windows(state), true);
    EXPECT_THAT(phases(), ElementsAre(Phase::Spawned, Phase::Pending));

    put(waiting);
    advance_clock(30min);
    EXPECT_EQ(relaunch_windows(state), false);
    EXPECT_THAT(phases(), ElementsAre(Phase::Stopped, Phase::Stopped));
}

TEST_F(Relaunch, Opens_nothing_in_a_later_logon) {
    auto forward = plan({first}, {first});
    forward.stage = Stage::Forward;
    put(forward);
    ASSERT_TRUE(platform::set_sessions(std::array{platform::Session{.user = geteuid(), .logon = 9}}));
    EXPECT_EQ(relaunch_windows(state), false);
    EXPECT_THAT(phases(), ElementsAre(Phase::Stopped));
    EXPECT_THAT(test::names_in(opened), IsEmpty());
}

}  // namespace
}  // namespace qz::lifecycle
