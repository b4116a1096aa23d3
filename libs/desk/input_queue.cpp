#include "desk/input_queue.h"

#include <utility>

namespace qz::desk {

using namespace proto::input;

void InputQueue::push(const proto::InputEvent& event) {
    auto is_move = [](const Entry& entry) { return std::holds_alternative<PointerMove>(entry.event); };
    std::lock_guard guard(lock_);
    if (std::holds_alternative<Button>(event) || std::holds_alternative<Wheel>(event))
        while (!entries_.empty() && is_move(entries_.back())) entries_.pop_back();
    bool place = std::holds_alternative<PointerMove>(event) || std::holds_alternative<PointerDot>(event);
    if (place && !entries_.empty() && entries_.back().event.index() == event.index())
        entries_.back().event = event;
    else
        entries_.push_back({Clock::now(), event});
}

std::vector<InputQueue::Entry> InputQueue::take() {
    std::lock_guard guard(lock_);
    return std::exchange(entries_, {});
}

}  // namespace qz::desk
