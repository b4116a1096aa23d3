#include "base/loop.h"

#include <boost/asio/impl/src.hpp>

namespace qz {

Task<> pause_for(Clock::duration time) {
    Timer timer(co_await asio::this_coro::executor, time);
    co_await timer.async_wait(as_value);
}

void wake_timers(Loop& loop) {
    auto timer = std::make_shared<Timer>(loop, Instant::min());
    timer->async_wait([timer](auto) {});
}

}  // namespace qz
