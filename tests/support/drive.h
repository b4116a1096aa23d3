// Runs a task of a test to its end, with whatever else happens on the loop.
#pragma once
#include <boost/asio/co_spawn.hpp>
#include <stdexcept>

#include "base/loop.h"

namespace qz::test {

// Fails the test by an exception when the task takes longer than `limit` of real time.
template <class T>
T drive(Loop& loop, Task<T> task, std::chrono::seconds limit = 20s) {
    std::optional<std::conditional_t<std::is_void_v<T>, bool, T>> result;
    std::exception_ptr failure;
    asio::co_spawn(
        loop,
        [&](Task<T> task) -> Task<> {
            if constexpr (std::is_void_v<T>) {
                co_await std::move(task);
                result = true;
            } else {
                result = co_await std::move(task);
            }
        }(std::move(task)),
        [&](std::exception_ptr error) { failure = error; });
    const auto end = std::chrono::steady_clock::now() + limit;
    loop.restart();
    while (!result && !failure) {
        if (std::chrono::steady_clock::now() > end) throw std::runtime_error("the task does not end");
        loop.run_one_for(100ms);
    }
    if (failure) std::rethrow_exception(failure);
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

}  // namespace qz::test
