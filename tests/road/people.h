// The person at a PC and the specialist who supports it, over one of the roads: what both see and do.
#pragma once
#include <gmock/gmock.h>

#include "support/road.h"

namespace qz::test {

class People : public TwoServices {
public:
    static constexpr int width = 800, height = 600;

    explicit People(Road road) : TwoServices(road, width, height), program_(pc.visit()) {}

    // A program on the person's screen, of one colour.
    void show(std::uint32_t colour) {
        program_->window(0, 0, width, height, colour,
                         XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE);
    }
    bool sees(std::uint32_t colour) { return test::sees(*admin, colour); }
    // The next event of this kind that the program gets.
    template <class Event>
    std::optional<Event> next_event(int type) {
        std::optional<Event> found;
        soon([&] {
            while (auto* event = found ? nullptr : xcb_poll_for_event(*program_)) {
                const auto copy = *reinterpret_cast<Event*>(event);
                free(event);
                if ((copy.response_type & 127) == type) found = copy;
            }
            return found.has_value();
        });
        return found;
    }
    // Keys and buttons that are down at the PC.
    int held() {
        auto* keys = xcb_query_keymap_reply(*program_, xcb_query_keymap(*program_), nullptr);
        auto* pointer = xcb_query_pointer_reply(*program_, xcb_query_pointer(*program_, program_->root()), nullptr);
        int down = std::popcount(unsigned(pointer->mask) & 0x1f00);
        for (const auto bits : keys->keys) down += std::popcount(bits);
        free(keys);
        free(pointer);
        return down;
    }

private:
    std::unique_ptr<Visitor> program_;
};

}  // namespace qz::test
