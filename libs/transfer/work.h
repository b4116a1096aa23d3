// Work that may block, such as reading and hashing, runs on other threads. Whoever asked for it looks for the result at
// each step of its own.
#pragma once
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <stop_token>
#include <utility>

namespace qz::transfer {

// Runs a piece of work some time soon, a few of them at once. Must outlast whatever was made with it.
using Worker = std::function<void(std::move_only_function<void()>)>;

// What a piece of work will give. When this goes before, the work is told to stop and its result is dropped.
template <class T>
class Pending {
public:
    Pending() = default;
    // `work` gets a std::stop_token and must not throw.
    template <class F>
    Pending(const Worker& worker, F work) {
        std::promise<T> result;
        result_ = result.get_future();
        worker([stop = stop_.get_token(), result = std::move(result), work = std::move(work)]() mutable {
            result.set_value(work(stop));
        });
    }
    Pending(Pending&&) noexcept = default;
    Pending& operator=(Pending&& other) noexcept {
        stop_.request_stop();
        stop_ = std::exchange(other.stop_, std::stop_source(std::nostopstate));
        result_ = std::move(other.result_);
        return *this;
    }
    ~Pending() { stop_.request_stop(); }

    explicit operator bool() const { return result_.valid(); }  // there is work whose result was not taken
    bool ready() const {
        return result_.valid() && result_.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }
    T take() { return result_.get(); }

private:
    std::stop_source stop_;
    std::future<T> result_;
};

}  // namespace qz::transfer
