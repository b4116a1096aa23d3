#include "diag/tasks.h"

#include <gtest/gtest.h>

#include "support/run.h"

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

}  // namespace
