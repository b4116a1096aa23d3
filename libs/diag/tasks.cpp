#include "diag/tasks.h"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <cassert>
#include <condition_variable>
#include <mutex>

#include "diag/log.h"

namespace qz {

void report_escaped(std::string_view name, std::exception_ptr error) {
    try {
        std::rethrow_exception(error);
    } catch (const boost::system::system_error& e) {
        if (e.code() != asio::error::operation_aborted) diag("сбой: {}: {}", name, e.what());
    } catch (const std::exception& e) {
        diag("сбой: {}: {}", name, e.what());
    } catch (...) {
        diag("сбой: {}", name);
    }
}

void diag_panics() {
    static const std::terminate_handler before = std::get_terminate();
    std::set_terminate([] {
        if (auto error = std::current_exception())
            report_escaped("программа", error);
        else
            diag("сбой: программа");
        before();
    });
}

void spawn(Loop& loop, std::string name, Task<> task) {
    asio::co_spawn(loop, std::move(task), [name = std::move(name)](std::exception_ptr error) {
        if (error) report_escaped(name, error);
    });
}

void pause(Clock::duration time, const std::stop_token& stop) {
    std::mutex lock;
    std::unique_lock guard(lock);
    std::condition_variable_any().wait_for(guard, stop, time, [] { return false; });
}

TaskGroup::~TaskGroup() { assert(running_.empty()); }

void TaskGroup::spawn(std::string name, Task<> task) {
    auto stop = std::make_shared<asio::cancellation_signal>();
    running_.insert(stop);
    auto ended = [this, stop, name = std::move(name)](std::exception_ptr error) {
        if (error) report_escaped(name, error);
        running_.erase(stop);
    };
    asio::co_spawn(loop_, std::move(task), asio::bind_cancellation_slot(stop->slot(), std::move(ended)));
}

Task<> TaskGroup::end() {
    // Whoever awaits this may have been cancelled: the wait goes on all the same.
    co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
    while (!running_.empty()) {
        for (const auto& stop : std::set(running_)) stop->emit(asio::cancellation_type::terminal);
        co_await asio::post(loop_, asio::use_awaitable);
    }
}

}  // namespace qz
