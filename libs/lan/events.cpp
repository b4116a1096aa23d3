#include "lan/events.h"

#include "diag/log.h"

namespace qz::lan {

LanEvents::LanEvents(Loop& loop) : queue_(loop, 64) {}

void LanEvents::post(LanEvent event) const {
    if (queue_.push(std::move(event))) return;
    ++overflow_->dropped;
    const auto now = Clock::now();
    if (overflow_->logged && now - *overflow_->logged < 10s) return;
    overflow_->logged = now;
    diag("локальная сеть: очередь событий переполнена, отброшено запросов: {}", std::exchange(overflow_->dropped, 0));
}

}  // namespace qz::lan
