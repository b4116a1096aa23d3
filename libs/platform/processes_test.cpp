#include "platform/processes.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <future>
#include <thread>

#include "platform/errors.h"
#include "support/program.h"
#include "support/scratch.h"
#include "support/soon.h"

using namespace testing;
namespace qz::platform {
namespace {

using test::soon;

constexpr std::uint32_t other_user = 1;

Launch shell(std::string text) { return {.program = "/bin/sh", .arguments = {"-c", std::move(text)}}; }

bool runs(int id) {
    const auto process = Process::hold(id);
    return process && !process->ended();
}

int number_in(const std::filesystem::path& file) {
    int number = 0;
    soon([&] { return bool(std::ifstream(file) >> number); });
    return number;
}

struct Processes : Test {
    test::ScratchDir dir;

    // What a program started this way sees and writes.
    std::string output_of(Launch launch) {
        const Handle file(open((dir / "output").c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
        launch.output = file.get();
        auto child = start(launch);
        EXPECT_TRUE(child && child->wait(10s)) << (child ? "" : child.error().text);
        return test::read_text(dir / "output");
    }
};

TEST_F(Processes, A_program_gets_what_it_was_given_and_nothing_else) {
    const Handle inherited(open("/dev/null", O_RDONLY));
    auto launch = shell("pwd; ls /proc/self/fd | tr '\\n' ' '; head -c 1 | wc -c; env");
    launch.environment = {"PATH=/usr/bin:/bin", "X=a b"};
    launch.folder = "/usr";
    // "ls" itself opens 3 to list them.
    EXPECT_THAT(output_of(launch),
                AllOf(StartsWith("/usr\n0 1 2 3 0\n"), HasSubstr("\nX=a b\n"), Not(HasSubstr("HOME="))));
}

TEST_F(Processes, A_container_has_folders_of_its_own) {
    if (geteuid() != 0 || !test::may_mount()) GTEST_SKIP() << "only root can, and not on every system";
    const auto here = start(shell("exec sleep 60"));
    const auto there =
        start({.program = "/usr/bin/unshare",
               .arguments = {"--mount", "sh", "-c", "mount -t tmpfs none " + dir.path().string() + "; exec sleep 60"}});
    ASSERT_TRUE(here && there);
    EXPECT_TRUE(here->sees(dir.path()));
    EXPECT_TRUE(soon([&] { return !there->sees(dir.path()); }));
    EXPECT_TRUE(there->sees("/usr"));
    here->kill();
    there->kill();
}

TEST_F(Processes, A_program_can_run_as_another_user) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can";
    auto launch = shell("id -u; id -ru; id -g; id -G; cat /etc/shadow");
    launch.environment = {"PATH=/usr/bin:/bin"};
    launch.user = find_user(other_user).value();
    EXPECT_THAT(output_of(launch), MatchesRegex("1\n1\n1\n1\ncat: .*denied\n"));
}

TEST_F(Processes, A_failed_start_says_why) {
    EXPECT_EQ(start({.program = "/no/such/program"}).error().code, missing);
    EXPECT_EQ(start({.program = "/etc/passwd"}).error().code, denied);
    auto nowhere = shell("true");
    nowhere.folder = "/no/such/folder";
    EXPECT_EQ(start(nowhere).error().code, missing);
    EXPECT_EQ(start_job({.program = "/no/such/program"}, {8, 1 << 28}).error().code, missing);
}

TEST_F(Processes, A_held_program_runs_when_released_and_never_when_dropped) {
    const auto mark = dir / "ran";
    auto launch = shell("echo > " + mark.string() + "; exit 7");
    launch.held = true;
    {
        auto dropped = start(launch).value();
        auto kept = Process::hold(dropped.id()).value();
        dropped = start(launch).value();
        EXPECT_TRUE(kept.wait(10s));
        EXPECT_FALSE(std::filesystem::exists(mark));
    }
    auto child = start(launch).value();
    EXPECT_FALSE(child.exit_code());
    EXPECT_FALSE(std::filesystem::exists(mark));
    EXPECT_TRUE(child.release());
    EXPECT_TRUE(child.wait(10s));
    EXPECT_EQ(child.exit_code(), 7);
    EXPECT_EQ(child.exit_code(), 7) << "it is asked more than once";
    EXPECT_TRUE(std::filesystem::exists(mark));
}

TEST_F(Processes, What_dies_with_us_outlives_the_thread_that_started_it_and_not_the_process) {
    const auto number = dir / "number";
    const pid_t owner = fork();
    if (owner == 0) {
        auto launch = shell("echo $$ > " + number.string() + "; exec sleep 100");
        launch.dies_with_us = true;
        launch.environment = {"PATH=/usr/bin:/bin"};
        std::optional<Child> child;
        std::jthread([&] { child = start(launch).value(); }).join();
        pause();
    }
    const int id = number_in(number);
    std::this_thread::sleep_for(20ms);
    EXPECT_TRUE(runs(id));
    kill(owner, SIGKILL);
    waitpid(owner, nullptr, 0);
    EXPECT_TRUE(soon([&] { return !runs(id); }));
}

TEST_F(Processes, A_held_process_is_known_by_its_program_and_its_end) {
    auto child = start({.program = "/bin/sleep", .arguments = {"100"}}).value();
    auto held = Process::hold(child.id()).value();
    EXPECT_EQ(held.image()->filename(), std::filesystem::canonical("/bin/sleep").filename());
    EXPECT_GE(*held.started(), *Process::hold(getpid())->started());
    const auto all = processes();
    const auto listed = std::ranges::find(all, child.id(), &ProcessFacts::id);
    ASSERT_NE(listed, all.end());
    EXPECT_EQ(listed->parent, std::uint32_t(getpid()));
    EXPECT_EQ(listed->name, held.image()->filename());
    EXPECT_GT(std::ranges::find(all, std::uint32_t(getpid()), &ProcessFacts::id)->memory, 1'000'000u);
    EXPECT_FALSE(held.ended());
    EXPECT_TRUE(held.kill());
    EXPECT_TRUE(held.wait(10s));
    EXPECT_EQ(std::ranges::count(processes(), child.id(), &ProcessFacts::id), 0);
    EXPECT_EQ(child.exit_code(), 128 + SIGKILL);
    EXPECT_EQ(held.image().error().code, gone);
    EXPECT_EQ(held.kill().error().code, gone);
    EXPECT_EQ(Process::hold(child.id()).error().code, gone);
}

TEST_F(Processes, A_program_that_nobody_holds_leaves_no_trace) {
    const auto id = start(shell("exit 3")).value().id();
    EXPECT_TRUE(soon([&] { return kill(int(id), 0) != 0; }));
}

struct Jobs : Processes {
    std::string output;

    std::optional<int> end_of(Job& job) {
        std::optional<int> code;
        soon([&] {
            code = job.exit_code().value();
            output += as_text(job.read(4096).value());
            return code.has_value();
        });
        return code;
    }
    static Launch command(std::string text) {
        auto launch = shell(std::move(text));
        launch.environment = {"PATH=/usr/bin:/bin"};
        return launch;
    }
};

TEST_F(Jobs, A_command_gives_its_output_and_its_exit_code) {
    auto job = start_job(command("echo out; echo err >&2; cat; exit 3"), {8, 1 << 28}).value();
    EXPECT_EQ(end_of(job), 3);
    EXPECT_EQ(output, "out\nerr\n");
    EXPECT_EQ(job.read(10), Bytes());
}

TEST_F(Jobs, Nothing_that_a_command_started_outlives_the_job) {
    const auto detached = dir / "detached", other = dir / "other";
    auto job =
        start_job(command("setsid sh -c 'echo $$ > " + detached.string() + "; exec sleep 100' & (sh -c 'echo $$ > " +
                          other.string() + "; exec sleep 100' &) ; exit 0"),
                  {8, 1 << 28});
    ASSERT_TRUE(job);
    EXPECT_EQ(end_of(*job), 0);
    const int first = number_in(detached), second = number_in(other);
    EXPECT_TRUE(runs(first) && runs(second));
    {
        const auto dropped = std::move(*job);
    }
    EXPECT_TRUE(soon([&] { return kill(first, 0) != 0 && kill(second, 0) != 0; }));
}

TEST_F(Jobs, A_job_ends_with_its_owner) {
    const auto number = dir / "number";
    const pid_t owner = fork();
    if (owner == 0) {
        auto job = start_job(
            command("setsid sh -c 'echo $$ > " + number.string() + "; exec sleep 100' & exec sleep 100"), {8, 1 << 28});
        pause();
    }
    const int id = number_in(number);
    EXPECT_TRUE(runs(id));
    kill(owner, SIGKILL);
    waitpid(owner, nullptr, 0);
    EXPECT_TRUE(soon([&] { return kill(id, 0) != 0; }));
}

TEST_F(Jobs, A_command_that_passes_a_limit_is_killed) {
    auto many = start_job(command("for i in 1 2 3 4 5 6 7 8 9; do sleep 100 & done; wait"), {8, 1 << 28}).value();
    EXPECT_EQ(end_of(many), 128 + SIGKILL);
    // Each takes less than the limit.
    const std::string fill = "head -c 40000000 /dev/zero | tail -c 40000000 | sleep 100 & ";
    auto large = start_job(command(fill + fill + fill + "wait"), {20, 100'000'000}).value();
    EXPECT_EQ(end_of(large), 128 + SIGKILL);
}

TEST(AsUser, Only_the_calling_thread_gets_the_rights_and_only_for_the_work) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can";
    test::ScratchDir dir;
    const auto secret = dir / "secret", open_folder = dir / "open";
    test::write_text(secret, "x");
    chmod(secret.c_str(), 0600);
    std::filesystem::create_directory(open_folder);
    chmod(open_folder.c_str(), 0777);
    chmod(dir.path().c_str(), 0755);

    const auto reads = [&] { return test::read_text(secret) == "x"; };
    const auto outcome = as_user(find_user(other_user).value(), [&]() -> Result<int> {
        EXPECT_FALSE(reads());
        test::write_text(open_folder / "made", "");
        return 5;
    });
    EXPECT_EQ(outcome, 5);
    EXPECT_TRUE(reads());
    struct stat made;
    ASSERT_EQ(stat((open_folder / "made").c_str(), &made), 0);
    EXPECT_EQ(made.st_uid, other_user);

    std::promise<void> switched, checked;
    std::jthread other([&] {
        (void)as_user(find_user(other_user).value(), [&]() -> Result<> {
            switched.set_value();
            checked.get_future().wait();
            return {};
        });
    });
    switched.get_future().wait();
    EXPECT_TRUE(reads());
    checked.set_value();
}

}  // namespace
}  // namespace qz::platform
