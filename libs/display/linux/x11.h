// Connections to the display that the environment names. Nothing outside this folder knows of X11.
#pragma once
#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/result.h"
#include "display/display.h"

namespace qz::platform::x11 {

struct Free {
    void operator()(void* memory) const { std::free(memory); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

// The answer to a request, or null: answer(link, xcb_get_geometry_reply, xcb_get_geometry(link, window)).
template <class T, class Cookie>
Owned<T> answer(xcb_connection_t* link, T* (*reply)(xcb_connection_t*, Cookie, xcb_generic_error_t**),
                std::type_identity_t<Cookie> cookie) {
    return Owned<T>(reply(link, cookie, nullptr));
}

class Connection {
public:
    Connection();
    ~Connection();
    Connection(const Connection&) = delete;

    operator xcb_connection_t*() const { return link_; }
    bool alive() const { return !xcb_connection_has_error(link_); }
    // Only while it was alive once:
    const xcb_screen_t* screen() const { return screen_; }
    xcb_window_t root() const { return screen_->root; }

    xcb_atom_t atom(const char* name) const;
    // A property of 32-bit values; empty when it is not there.
    std::vector<std::uint32_t> values(xcb_window_t window, const char* property) const;
    std::string text(xcb_window_t window, const char* property) const;
    // Whether `extension` is there; its first event and error numbers.
    const xcb_query_extension_reply_t* extension(xcb_extension_t* extension) const;
    // Sends what is queued and waits for something to read, at most `millis`.
    void wait(int millis) const;

private:
    xcb_connection_t* link_;
    const xcb_screen_t* screen_ = nullptr;
};

// Hold it while connecting, by whatever library: finding the display's key is not safe for several threads.
std::mutex& connecting();

// The one that short questions of this process share; null without a display. Keep it only for the question.
std::shared_ptr<const Connection> shared();

// Whether this display only puts windows on the screen of another one, as under Wayland. Its own is black then.
bool is_guest(const Connection& link);

// "нет связи с экраном"
std::unexpected<Error> no_display();

}  // namespace qz::platform::x11
