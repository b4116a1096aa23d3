#pragma once
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/deferred.hpp>
#include <boost/asio/experimental/parallel_group.hpp>
#include <vector>

#include "base/loop.h"

namespace qz {

// Runs all of them, which must not throw, side by side. What they give comes in the order in which they end.
template <class T>
Task<std::vector<T>> all_of(std::vector<Task<T>> tasks) {
    std::vector<T> given;
    if (tasks.empty()) co_return given;
    const auto executor = co_await asio::this_coro::executor;
    const auto start = [&](Task<T> task) { return asio::co_spawn(executor, std::move(task), asio::deferred); };
    std::vector<decltype(start(std::move(tasks[0])))> started;
    for (auto& task : tasks) started.push_back(start(std::move(task)));
    auto [order, errors, results] = co_await asio::experimental::make_parallel_group(std::move(started))
                                        .async_wait(asio::experimental::wait_for_all(), asio::use_awaitable);
    for (const auto index : order) given.push_back(std::move(results[index]));
    co_return given;
}

}  // namespace qz
