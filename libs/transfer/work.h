// Work that may block, such as reading and hashing, runs on other threads. Whoever asked for it looks for the result at
// each step of its own.
#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <utility>

namespace qz::transfer {

// Runs a piece of work some time soon, a few of them at once. Must outlast whatever was made with it.
using Worker = std::function<void(std::move_only_function<void()>)>;

// Up to `most` threads that nobody else uses and nobody waits for. A drive that no longer answers keeps them for ever:
// after a while others take their places, a few times.
Worker own_threads(std::size_t most);
// Whether all work on such threads has ended, within `limit`. The process may only end in the usual way if it has.
bool own_threads_rest(std::chrono::milliseconds limit);

// Whether a piece of work shall stop. It asks between two steps, which also shows that it gets on.
class Stop {
public:
    bool requested() const {
        state_->asked = true;
        return state_->ordered;
    }
    void order() const { state_->ordered = true; }
    bool asked() const { return state_->asked.exchange(false); }  // since the last call

private:
    struct State {
        std::atomic<bool> ordered = false, asked = false;
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();
};

// What a piece of work will give. When this goes before, the work is told to stop and its result is dropped.
template <class T>
class Pending {
public:
    Pending() = default;
    // `work` gets a Stop and must not throw.
    template <class F>
    Pending(const Worker& worker, F work) {
        std::promise<T> result;
        result_ = result.get_future();
        worker([stop = stop_, result = std::move(result), work = std::move(work)]() mutable {
            result.set_value(work(stop));
        });
    }
    Pending(Pending&& other) noexcept : stop_(other.stop_), result_(std::move(other.result_)) {}
    Pending& operator=(Pending&& other) noexcept {
        std::swap(stop_, other.stop_);
        std::swap(result_, other.result_);
        return *this;
    }
    ~Pending() {
        if (result_.valid()) stop_.order();
    }

    explicit operator bool() const { return result_.valid(); }  // there is work whose result was not taken
    bool ready() const {
        return result_.valid() && result_.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }
    T take() { return result_.get(); }
    bool gets_on() const { return stop_.asked(); }

private:
    Stop stop_;
    std::future<T> result_;
};

}  // namespace qz::transfer
