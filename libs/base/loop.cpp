#include "base/loop.h"

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/impl/src.hpp>

namespace qz {

Task<> pause_for(Clock::duration time) {
    Timer timer(co_await asio::this_coro::executor, time);
    co_await timer.async_wait(as_value);
}

Task<bool> first_of(Task<> first, Task<> second) {
    using namespace asio::experimental::awaitable_operators;
    const auto ended = co_await (std::move(first) || std::move(second));
    co_return ended.index() == 0;
}

void wake_timers(Loop& loop) {
    auto timer = std::make_shared<Timer>(loop, Instant::min());
    timer->async_wait([timer](auto) {});
}

}  // namespace qz
