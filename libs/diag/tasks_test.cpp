#include "diag/tasks.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>

#include "support/run.h"
#include "support/scratch.h"

using namespace qz;

namespace {

TEST(TaskGroup, EndsWhateverItsTasksWaitFor) {
    Loop loop;
    Pool pool(1);
    TaskGroup group(loop);
    Inbox<int> silent(loop);
    int ended = 0;
    struct Count {
        int& ended;
        ~Count() { ++ended; }
    };
    const auto start = [&](auto wait) {
        group.spawn("test", [](int& ended, auto wait) -> Task<> {
            Count count(ended);
            co_await wait();
        }(ended, std::move(wait)));
    };
    start([&]() -> Task<> { co_await pause_for(1h); });
    start([&]() -> Task<> { co_await silent.pop(); });
    start([&]() -> Task<> { co_await within(1h, silent.pop()); });
    start([&]() -> Task<> { co_await pool.run([] { std::this_thread::sleep_for(20ms); }); });
    // One that goes on in steps, and starts another while it does.
    start([&]() -> Task<> {
        start([&]() -> Task<> { co_await pause_for(1h); });
        for (;;) co_await pause_for(1ms);
    });
    loop.run_for(10ms);
    test::drive(loop, group.end());
    EXPECT_EQ(ended, 6);
}

TEST(Panics, AProgramThatASignalEndsSaysSo) {
    const test::ScratchDir folder;
    const test::ScratchVariable state("QZ_CLIENT_DIR", folder.path());
    for (const int signal : {SIGTERM, SIGSEGV}) {
        const auto program = fork();
        if (program == 0) {
            std::signal(signal, SIG_DFL);  // a sanitizer has its own ways with some
            diag_panics();
            signal == SIGSEGV ? void(*reinterpret_cast<volatile int*>(8) = 1) : void(raise(signal));
            _exit(0);
        }
        int status = 0;
        ASSERT_EQ(waitpid(program, &status, 0), program);
        EXPECT_TRUE(WIFSIGNALED(status));
        EXPECT_EQ(WTERMSIG(status), signal);
    }
    const auto log = test::read_text(folder / "logs/qz_diag_tests.log");
    EXPECT_NE(log.find(fmt::format("программа завершена сигналом 15 (Terminated) от процесса")), log.npos) << log;
    EXPECT_NE(log.find("сбой: сигнал 11 (Segmentation fault)"), log.npos) << log;
}

}  // namespace
