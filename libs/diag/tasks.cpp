#include "diag/tasks.h"

#include <string.h>
#include <unistd.h>

#include <boost/asio/bind_cancellation_slot.hpp>
#include <cassert>
#include <condition_variable>
#include <csignal>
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

namespace {

// No place to write a log; but this is the last that the program does, and the alarm ends it if that hangs.
void report_signal(int number, siginfo_t* info, void*) {
    std::signal(SIGALRM, SIG_DFL);
    alarm(2);
    const auto* name = sigdescr_np(number);
    if (info->si_code <= 0)  // somebody has sent it
        diag("программа завершена сигналом {} ({}) от процесса {}", number, name, info->si_pid);
    else
        diag("сбой: сигнал {} ({}), адрес {}", number, name, info->si_addr);
    raise(number);  // ends the program as soon as this returns
}

void report_signals() {
    struct sigaction report{};
    report.sa_sigaction = report_signal;
    report.sa_flags = SA_SIGINFO | SA_RESETHAND;
    for (const int number : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGSYS, SIGABRT, SIGTERM, SIGINT, SIGHUP, SIGQUIT}) {
        struct sigaction before{};
        // Some were told to be ignored, and sanitizers have reports of their own.
        if (sigaction(number, nullptr, &before) == 0 && before.sa_handler == SIG_DFL)
            sigaction(number, &report, nullptr);
    }
}

}  // namespace

void diag_panics() {
    report_signals();
    static const std::terminate_handler before = std::get_terminate();
    std::set_terminate([] {
        if (auto error = std::current_exception())
            report_escaped("программа", error);
        else
            diag("сбой: программа");
        std::signal(SIGABRT, SIG_DFL);
        before();
    });
}

void spawn(Loop& loop, std::string name, Task<> task) {
    asio::co_spawn(loop, std::move(task), [name = std::move(name)](std::exception_ptr error) {
        if (error) report_escaped(name, error);
    });
}

Task<> persist(std::string name, std::function<Task<>()> work) {
    for (;; co_await pause_for(1s)) {
        try {
            co_return co_await work();
        } catch (...) {
            report_escaped(name, std::current_exception());
        }
    }
}

void pause(Clock::duration time, const std::stop_token& stop) {
    std::mutex lock;
    std::unique_lock guard(lock);
    std::condition_variable_any().wait_for(guard, stop, time, [] { return false; });
}

void persist(std::string_view name, const std::stop_token& stop, const std::function<void()>& work) {
    for (bool done = false; !done && !stop.stop_requested();) {
        contain(name, [&] {
            work();
            done = true;
        });
        if (!done) pause(1s, stop);
    }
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
