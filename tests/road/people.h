// The person at a PC and the specialist who supports it, over one of the roads: what both see and do.
#pragma once
#include <gmock/gmock.h>

#include "support/road.h"

namespace qz::test {

// What the person has on his screen, and what reaches it.
class PersonsScreen {
public:
    static constexpr int width = 800, height = 600;

    explicit PersonsScreen(const std::string& display) : display_(display) {
        const ScratchVariable here("DISPLAY", display);
        program_.emplace();
    }

    // A program over all others, of one colour. It has the keyboard.
    void show(std::uint32_t colour) {
        const auto window =
            program_->window(0, 0, width, height, colour,
                             XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE);
        xcb_set_input_focus(*program_, XCB_INPUT_FOCUS_NONE, window, XCB_CURRENT_TIME);
        if (shown_) xcb_destroy_window(*program_, shown_);
        shown_ = window;
        program_->settle();
    }
    // Whether a program has a window open here.
    bool has_window_of(std::string_view program) {
        using platform::x11::answer;
        xcb_connection_t* link = *program_;
        const auto all = answer(link, xcb_query_tree_reply, xcb_query_tree(link, program_->root()));
        const std::span windows(xcb_query_tree_children(all.get()), all->children_len);
        return std::ranges::any_of(windows, [&](xcb_window_t window) {
            const auto state = answer(link, xcb_get_window_attributes_reply, xcb_get_window_attributes(link, window));
            const auto name = answer(link, xcb_get_property_reply,
                                     xcb_get_property(link, 0, window, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING, 0, 100));
            return state && state->map_state == XCB_MAP_STATE_VIEWABLE && name &&
                   std::string_view(static_cast<const char*>(xcb_get_property_value(name.get())),
                                    std::size_t(xcb_get_property_value_length(name.get())))
                       .starts_with(program);
        });
    }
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
    std::unique_ptr<platform::Clipboard> clipboard() const {
        const ScratchVariable here("DISPLAY", display_);
        return std::make_unique<platform::Clipboard>();
    }

private:
    const std::string display_;
    std::optional<Visitor> program_;
    xcb_window_t shown_ = 0;
};

class People : public TwoServices, public PersonsScreen {
public:
    explicit People(Road road, const std::string& display = {})
        : TwoServices(road, PersonsScreen::width, PersonsScreen::height, nullptr, display),
          PersonsScreen(pc.display()) {}

    bool sees(std::uint32_t colour) { return test::sees(*admin, colour); }
};

// For tests that go over each road
inline const auto all_roads = testing::Values(Road::lan, Road::direct, Road::relay);
inline std::string name_of(const testing::TestParamInfo<Road>& road) {
    constexpr const char* names[] = {"Lan", "Direct", "Relay"};
    return names[std::size_t(road.param)];
}

}  // namespace qz::test
