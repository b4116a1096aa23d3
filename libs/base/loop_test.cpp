#include "base/loop.h"

#include <gtest/gtest.h>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>

using namespace qz;

namespace {

void drive(Loop& loop, auto task) {
    asio::co_spawn(loop, std::move(task), [](std::exception_ptr e) {
        if (e) std::rethrow_exception(e);
    });
    loop.run();
}

TEST(Loop, LimitEndsASilentWaitOnAMovedClock) {
    Loop loop;
    Inbox<int> silent(loop);
    std::optional<int> answer = 1;
    asio::co_spawn(loop, [&]() -> Task<> { answer = co_await within(1h, silent.pop()); }, asio::detached);
    loop.poll();
    advance_clock(1h);
    wake_timers(loop);
    loop.run();
    EXPECT_FALSE(answer);
}

TEST(Loop, ACancelledWaitGivesNothing) {
    Loop loop;
    Inbox<int> silent(loop);
    asio::cancellation_signal stop;
    std::optional<int> answer = 1;
    const auto wait = [&]() -> Task<> {
        answer = co_await within(1h, unless(pause_for(1h), silent.pop()));
        EXPECT_FALSE(answer);
    };
    asio::co_spawn(loop, wait, asio::bind_cancellation_slot(stop.slot(), asio::detached));
    loop.poll();
    stop.emit(asio::cancellation_type::terminal);
    loop.run();
    EXPECT_FALSE(answer);
}

TEST(Loop, PoolReturnsToTheLoopThread) {
    Loop loop;
    Pool pool(2);
    std::thread::id here = std::this_thread::get_id(), there, back;
    int sum = 0;
    drive(loop, [&]() -> Task<> {
        for (int i = 0; i < 100; ++i)
            sum += co_await pool.run([&, i] {
                there = std::this_thread::get_id();
                return i;
            });
        co_await pool.run([] {});
        back = std::this_thread::get_id();
    });
    EXPECT_EQ(sum, 4950);
    EXPECT_TRUE(back == here);
    EXPECT_TRUE(there != here);
}

TEST(Loop, InboxKeepsOrderAcrossThreadsAndRefusesWhenFull) {
    Loop loop;
    Inbox<std::unique_ptr<int>> inbox(loop, 3);
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(inbox.push(std::make_unique<int>(i)));
    EXPECT_FALSE(inbox.push(std::make_unique<int>(3)));
    drive(loop, [&]() -> Task<> {
        for (int i = 0; i < 3; ++i) EXPECT_EQ(**co_await inbox.pop(), i);
        inbox.close();
        EXPECT_FALSE(co_await inbox.pop());
    });
}

TEST(Loop, InboxKeepsWhatComesAfterACancelledWait) {
    Loop loop;
    Inbox<int> inbox(loop);
    drive(loop, [&]() -> Task<> {
        EXPECT_FALSE(co_await within(1ms, inbox.pop()));
        for (int i = 0; i < 3; ++i) EXPECT_TRUE(inbox.push(i));
        for (int i = 0; i < 3; ++i) EXPECT_EQ(inbox.try_pop(), i);

        // The limit passes and an item comes in the same moment: the item stays.
        EXPECT_FALSE(co_await first_of([](Inbox<int>& inbox) -> Task<> { co_await inbox.pop(); }(inbox),
                                       [](Inbox<int>& inbox) -> Task<> {
                                           inbox.push(3);
                                           co_return;
                                       }(inbox)));
        EXPECT_EQ(inbox.try_pop(), 3);
    });
}

}  // namespace
