// Starting tasks and threads: what escapes one ends it alone and stands in the log.
#pragma once
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>
#include <exception>
#include <functional>
#include <set>
#include <string>
#include <thread>

#include "base/loop.h"

namespace qz {

// Logs "сбой: <name>: <what>"; a task that ended because it was cancelled is no failure.
void report_escaped(std::string_view name, std::exception_ptr error);

// Handles one message of many: what it throws ends it alone.
void contain(std::string_view name, auto handle) {
    try {
        handle();
    } catch (...) {
        report_escaped(name, std::current_exception());
    }
}

// Also logs what ends the whole program. Every program calls this first.
void diag_panics();

// Starts a task on `loop` that nobody awaits.
void spawn(Loop& loop, std::string name, Task<> task);

// For work that others rely on: when something escapes it, it begins anew.
Task<> persist(std::string name, std::function<Task<>()> work);

// Tasks that live no longer than what they work on: whoever owns the group awaits end() before that goes.
class TaskGroup {
public:
    explicit TaskGroup(Loop& loop) : loop_(loop) {}
    TaskGroup(const TaskGroup&) = delete;
    ~TaskGroup();  // none may be left

    void spawn(std::string name, Task<> task);
    // Cancels every task, also those that are started meanwhile, and waits until all have ended.
    Task<> end();

private:
    Loop& loop_;
    std::set<std::shared_ptr<asio::cancellation_signal>> running_;
};

// A thread that is told to stop and joined when its owner goes.
template <class F>
std::jthread start_thread(std::string name, F run) {
    return std::jthread([name = std::move(name), run = std::move(run)](std::stop_token stop) mutable {
        try {
            if constexpr (std::is_invocable_v<F&, std::stop_token>)
                run(stop);
            else
                run();
        } catch (...) {
            report_escaped(name, std::current_exception());
        }
    });
}

// For such a thread: sleeps, but not past being told to stop.
void pause(Clock::duration time, const std::stop_token& stop);

// For such a thread, on which others rely: as `persist` for a task.
void persist(std::string_view name, const std::stop_token& stop, const std::function<void()>& work);

}  // namespace qz
