// Tasks on the loop thread: coroutines, timers, time limits, blocking work and queues between them.
#pragma once
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/basic_waitable_timer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>
#include <variant>

#include "base/clock.h"
#include "base/result.h"

namespace qz {

namespace asio = boost::asio;
using Loop = asio::io_context;
using Timer = asio::basic_waitable_timer<Clock>;
template <class T = void>
using Task = asio::awaitable<T>;

// A wait whose outcome comes as a value: (error_code, results...) instead of an exception.
inline constexpr auto as_value = asio::as_tuple(asio::use_awaitable);

Task<> pause_for(Clock::duration time);

// Wakes the tasks of this loop that wait for some change; each then looks for itself what has changed.
// When the signal goes, they are woken too.
class Signal {
public:
    explicit Signal(Loop& loop) : timer_(loop, Instant::max()) {}
    void raise() { timer_.cancel(); }
    auto wait() { return timer_.async_wait(as_value); }

private:
    Timer timer_;
};

// Runs both, which must not throw, until one of them ends; the other one is cancelled then. True when the first ended.
// Both must belong to this task's loop.
Task<bool> first_of(Task<> first, Task<> second);

// What a wait gives that may end too soon: an optional. A `T` that is one already stays as it is.
template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;
template <class T>
using Maybe = std::conditional_t<is_optional<T>, T, std::optional<T>>;

// Runs `op`, which must not throw, and cancels it once `end` has ended. Gives nothing then, whatever `op` still came
// to; the same when this task itself was cancelled.
template <class T>
Task<Maybe<T>> unless(Task<> end, Task<T> op) {
    Maybe<T> found;
    const auto keep = [](Task<T> op, Maybe<T>& found) -> Task<> { found = co_await std::move(op); };
    const bool in_time = co_await first_of(keep(std::move(op), found), std::move(end));
    const auto state = co_await asio::this_coro::cancellation_state;
    if (!in_time || state.cancelled() != asio::cancellation_type::none) found.reset();
    co_return std::move(found);
}

// The same for at most `limit`.
template <class T>
Task<Maybe<T>> within(Clock::duration limit, Task<T> op) {
    return unless(pause_for(limit), std::move(op));
}

// A queue into a loop from any thread. `push` never waits; `pop` waits for the next item, and takes none once it is
// cancelled. Items still queued when the queue goes are dropped.
template <class T>
class Inbox {
public:
    explicit Inbox(Loop& loop, std::size_t bound = std::size_t(1) << 30)
        : queue_(std::make_shared<Queue>(loop, bound)) {}

    // False when the queue is full or closed.
    bool push(T item) const {
        std::lock_guard lock(queue_->mutex);
        if (queue_->closed || queue_->items.size() >= queue_->bound) return false;
        queue_->items.push_back(std::move(item));
        queue_->wake();
        return true;
    }
    // Nothing once the queue is closed.
    Task<std::optional<T>> pop() {
        const auto queue = queue_;
        for (std::shared_ptr<Signal> news;;) {
            {
                std::lock_guard lock(queue->mutex);
                if (auto item = queue->take(); item || queue->closed) co_return item;
                if (!news) news = queue->news.lock();
                if (!news) queue->news = news = std::make_shared<Signal>(queue->loop);
            }
            co_await news->wait();
            const auto state = co_await asio::this_coro::cancellation_state;
            if (state.cancelled() != asio::cancellation_type::none) co_return std::nullopt;
        }
    }
    std::optional<T> try_pop() {
        std::lock_guard lock(queue_->mutex);
        return queue_->take();
    }
    void close() {
        std::lock_guard lock(queue_->mutex);
        queue_->closed = true;
        queue_->wake();
    }

private:
    struct Queue {
        Queue(Loop& loop, std::size_t bound) : loop(loop), bound(bound) {}

        std::optional<T> take() {
            if (items.empty()) return std::nullopt;
            std::optional<T> item(std::move(items.front()));
            items.pop_front();
            return item;
        }
        void wake() {
            if (news.expired()) return;
            asio::post(loop, [news = news] {
                if (const auto waited_for = news.lock()) waited_for->raise();
            });
        }

        Loop& loop;
        const std::size_t bound;
        std::mutex mutex;
        std::deque<T> items;
        std::weak_ptr<Signal> news;  // belongs to those who wait, all on the loop's thread
        bool closed = false;
    };
    std::shared_ptr<Queue> queue_;
};

// Threads for what blocks: files, Argon2, name look-up. Nothing that runs there may touch what a loop owns. A pool must
// go before the loops whose tasks use it.
class Pool {
public:
    explicit Pool(std::size_t threads = 4) : pool_(threads) {}
    ~Pool() { pool_.join(); }

    void post(auto work) { asio::post(pool_, std::move(work)); }

    // Runs `work`, which must not throw, on the pool and resumes this task with its result.
    // When the task is cancelled meanwhile, the work still ends and its result is dropped.
    template <class F>
    auto run(F work) -> Task<std::invoke_result_t<F&>> {
        using T = std::invoke_result_t<F&>;
        auto& loop = static_cast<Loop&>((co_await asio::this_coro::executor).context());
        if constexpr (std::is_void_v<T>) {
            co_await run([work = std::move(work)]() mutable { return work(), true; });
        } else {
            Inbox<T> answer(loop, 1);
            post([answer, work = std::move(work)]() mutable { answer.push(work()); });
            auto result = co_await answer.pop();
            if (!result) throw boost::system::system_error(asio::error::operation_aborted);
            co_return std::move(*result);
        }
    }

private:
    asio::thread_pool pool_;
};

// For tests: fires the timers of `loop` that advance_clock has made due.
void wake_timers(Loop& loop);

}  // namespace qz
