// Driving a loop from a test.
#pragma once
#include <unistd.h>
#include <boost/asio/co_spawn.hpp>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "base/loop.h"

namespace qz::test {

// Runs the loop until `done`; false when that takes longer than any test should.
bool run_until(Loop& loop, const auto& done) {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    loop.restart();
    while (!done()) {
        if (std::chrono::steady_clock::now() > limit) return false;
        loop.run_one_for(std::chrono::milliseconds(10));
        loop.restart();
    }
    return true;
}

// Whether a thread of this process or a program that it has started has something to do (or waits for a processor).
inline bool others_work(const std::string& process = "self") {
    std::error_code gone;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/" + process + "/task", gone)) {
        std::string text;
        std::getline(std::ifstream(thread.path() / "stat"), text);
        const auto name_end = text.rfind(')');
        if (name_end == text.npos || thread.path().filename() == std::to_string(gettid())) continue;
        if (const char state = text[name_end + 2]; state == 'R' || state == 'D') return true;
    }
    for (const auto& thread : std::filesystem::directory_iterator("/proc/" + process + "/task", gone)) {
        std::ifstream children(thread.path() / "children");
        for (std::string child; children >> child;)
            if (others_work(child)) return true;
    }
    return false;
}

// The same while time goes by: it takes a step whenever nothing is left to do. False when `limit` has passed.
bool live_until(Loop& loop, const auto& done, Clock::duration limit,
                Clock::duration step = std::chrono::milliseconds(250)) {
    for (const auto end = Clock::now() + limit; !done();) {
        if (Clock::now() >= end) return false;
        loop.restart();
        if (loop.run_one_for(std::chrono::milliseconds(5)) || others_work() || loop.poll_one()) continue;
        advance_clock(step);
        wake_timers(loop);
    }
    return true;
}
inline void live(Loop& loop, Clock::duration time, Clock::duration step = std::chrono::milliseconds(250)) {
    live_until(loop, [] { return false; }, time, step);
}

// Runs a task to its end and gives its result; with `time_goes_by` it also waits for nothing. What it throws, or that
// it does not end, fails the test.
template <class T>
T drive(Loop& loop, Task<T> task, bool time_goes_by = false) {
    std::optional<std::conditional_t<std::is_void_v<T>, bool, T>> result;
    std::exception_ptr failure;
    bool ended = false;
    const auto keep = [&](Task<T> task) -> Task<> {
        if constexpr (std::is_void_v<T>)
            co_await std::move(task);
        else
            result = co_await std::move(task);
    };
    asio::co_spawn(loop, keep(std::move(task)), [&](std::exception_ptr error) {
        failure = error;
        ended = true;
    });
    const auto has_ended = [&] { return ended; };
    if (!(time_goes_by ? live_until(loop, has_ended, std::chrono::hours(1), std::chrono::milliseconds(50))
                       : run_until(loop, has_ended)))
        throw std::runtime_error("the task does not end");
    if (failure) std::rethrow_exception(failure);
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

}  // namespace qz::test
