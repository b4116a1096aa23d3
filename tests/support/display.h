// A display of the test's own: an X server without a screen, named to the program by DISPLAY while it lives.
#pragma once
#include <stdlib.h>
#include <string.h>
#include <xcb/xcb.h>

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "display/linux/x11.h"
#include "support/program.h"
#include "support/scratch.h"

namespace qz::test {

class Display {
public:
    // `missing`: an extension that this server shall not have.
    explicit Display(int width = 1920, int height = 1080, const char* missing = "SECURITY", int depth = 24)
        : server_(start_and_hear("Xvfb -displayfd 1 -screen 0 " + std::to_string(width) + "x" + std::to_string(height) +
                                 "x" + std::to_string(depth) + " -noreset -nolisten tcp -extension " + missing)),
          name_(":" + server_->second) {}
    // One that is there already.
    explicit Display(std::string name) : name_(std::move(name)) {}
    Display(const Display&) = delete;
    ~Display() { stop(); }

    const std::string& name() const { return name_; }
    pid_t server() const { return pid_t(server_->first.id()); }
    void stop() {
        if (server_) end_program(server_->first);
    }

private:
    std::optional<std::pair<platform::Child, std::string>> server_;  // and its number
    const std::string name_;
    const ScratchVariable variable_{"DISPLAY", name_};
};

// Another program on the display of the environment: it draws, and sees what is typed and clicked.
class Visitor {
public:
    Visitor() {
        std::lock_guard guard(platform::x11::connecting());
        link_ = xcb_connect(nullptr, nullptr);
        if (xcb_connection_has_error(link_)) abort();
        screen_ = xcb_setup_roots_iterator(xcb_get_setup(link_)).data;
    }
    Visitor(const Visitor&) = delete;
    ~Visitor() { xcb_disconnect(link_); }

    operator xcb_connection_t*() const { return link_; }
    xcb_window_t root() const { return screen_->root; }

    // Fills a part of `where` (the root window when 0) with a colour 0xRRGGBB, and waits until that is done.
    void fill(int x, int y, int width, int height, std::uint32_t colour, xcb_window_t where = 0) {
        if (!where) where = root();
        xcb_gcontext_t pen = xcb_generate_id(link_);
        xcb_create_gc(link_, pen, where, XCB_GC_FOREGROUND, &colour);
        xcb_rectangle_t part{std::int16_t(x), std::int16_t(y), std::uint16_t(width), std::uint16_t(height)};
        xcb_poly_fill_rectangle(link_, where, pen, 1, &part);
        xcb_free_gc(link_, pen);
        settle();
    }
    // A mapped window that no window manager touches, of one colour, which gets the events of `mask`.
    xcb_window_t window(int x, int y, int width, int height, std::uint32_t colour, std::uint32_t mask = 0) {
        xcb_window_t made = xcb_generate_id(link_);
        const std::uint32_t values[] = {colour, 1, mask};
        xcb_create_window(link_, XCB_COPY_FROM_PARENT, made, root(), x, y, width, height, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, screen_->root_visual,
                          XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK, values);
        xcb_map_window(link_, made);
        settle();
        return made;
    }
    std::pair<int, int> pointer() {
        auto* place = xcb_query_pointer_reply(link_, xcb_query_pointer(link_, root()), nullptr);
        std::pair<int, int> result(place->root_x, place->root_y);
        free(place);
        return result;
    }
    // The colour 0xRRGGBB that the person sees there.
    std::uint32_t pixel(int x, int y) {
        auto* image = xcb_get_image_reply(
            link_, xcb_get_image(link_, XCB_IMAGE_FORMAT_Z_PIXMAP, root(), x, y, 1, 1, ~0u), nullptr);
        std::uint32_t colour;
        memcpy(&colour, xcb_get_image_data(image), sizeof colour);
        free(image);
        return colour & 0xffffff;
    }
    void settle() { free(xcb_get_input_focus_reply(link_, xcb_get_input_focus(link_), nullptr)); }

private:
    xcb_connection_t* link_;
    xcb_screen_t* screen_;
};

// One whose window covers the display and has the keyboard.
class Program : public Visitor {
public:
    explicit Program(std::uint32_t colour = 0)
        : window(Visitor::window(0, 0, 4000, 4000, colour,
                                 XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE | XCB_EVENT_MASK_BUTTON_PRESS |
                                     XCB_EVENT_MASK_BUTTON_RELEASE)) {
        xcb_set_input_focus(*this, XCB_INPUT_FOCUS_NONE, window, XCB_CURRENT_TIME);
        settle();
    }
    const xcb_window_t window;

    // What reached it since the last call: "key+38", "button-1".
    std::vector<std::string> seen() {
        settle();
        std::vector<std::string> lines;
        while (auto* event = xcb_poll_for_event(*this)) {
            auto detail = std::to_string(reinterpret_cast<xcb_key_press_event_t*>(event)->detail);
            switch (event->response_type & 0x7f) {
                case XCB_KEY_PRESS:
                    lines.push_back("key+" + detail);
                    break;
                case XCB_KEY_RELEASE:
                    lines.push_back("key-" + detail);
                    break;
                case XCB_BUTTON_PRESS:
                    lines.push_back("button+" + detail);
                    break;
                case XCB_BUTTON_RELEASE:
                    lines.push_back("button-" + detail);
                    break;
            }
            free(event);
        }
        return lines;
    }
};

}  // namespace qz::test
