#include "display/linux/x11.h"

#include <poll.h>
#include <xcb/randr.h>

#include <cstring>
#include <string_view>

#include "platform/errors.h"

namespace qz::platform::x11 {

std::mutex& connecting() {
    static std::mutex lock;
    return lock;
}

Connection::Connection() {
    int number = 0;
    {
        std::lock_guard guard(connecting());
        link_ = xcb_connect(nullptr, &number);
    }
    if (!alive()) return;
    auto screens = xcb_setup_roots_iterator(xcb_get_setup(link_));
    while (number-- > 0 && screens.rem > 1) xcb_screen_next(&screens);
    screen_ = screens.data;
}

Connection::~Connection() { xcb_disconnect(link_); }

xcb_atom_t Connection::atom(const char* name) const {
    auto reply = answer(link_, xcb_intern_atom_reply, xcb_intern_atom(link_, 0, std::strlen(name), name));
    return reply ? reply->atom : XCB_ATOM_NONE;
}

namespace {
Owned<xcb_get_property_reply_t> property_of(const Connection& link, xcb_window_t window, const char* name) {
    constexpr std::uint32_t most = 65536;  // in units of 4 bytes
    return answer(link, xcb_get_property_reply,
                  xcb_get_property(link, 0, window, link.atom(name), XCB_GET_PROPERTY_TYPE_ANY, 0, most));
}
}  // namespace

std::vector<std::uint32_t> Connection::values(xcb_window_t window, const char* property) const {
    auto reply = property_of(*this, window, property);
    if (!reply || reply->format != 32) return {};
    auto* first = static_cast<const std::uint32_t*>(xcb_get_property_value(reply.get()));
    return {first, first + xcb_get_property_value_length(reply.get()) / 4};
}

std::string Connection::text(xcb_window_t window, const char* property) const {
    auto reply = property_of(*this, window, property);
    if (!reply || reply->format != 8) return {};
    return {static_cast<const char*>(xcb_get_property_value(reply.get())),
            std::size_t(xcb_get_property_value_length(reply.get()))};
}

const xcb_query_extension_reply_t* Connection::extension(xcb_extension_t* extension) const {
    auto* data = xcb_get_extension_data(link_, extension);
    return data && data->present ? data : nullptr;
}

void Connection::wait(int millis) const {
    xcb_flush(link_);
    pollfd socket{xcb_get_file_descriptor(link_), POLLIN, 0};
    poll(&socket, 1, millis);
}

std::shared_ptr<const Connection> shared() {
    struct Held {
        std::mutex lock;
        std::shared_ptr<const Connection> link;
        std::string display;
    };
    static Held& held = *new Held;  // threads may still ask while the process ends
    const char* display = std::getenv("DISPLAY");
    std::lock_guard guard(held.lock);
    // Nobody wants these events; reading them also shows whether the display is still there.
    while (held.link && Owned<xcb_generic_event_t>(xcb_poll_for_event(*held.link))) {
    }
    if (!held.link || !held.link->alive() || held.display != (display ? display : "")) {
        held.display = display ? display : "";
        held.link = display ? std::make_shared<Connection>() : nullptr;
        if (held.link && !held.link->alive()) held.link = nullptr;
    }
    return held.link;
}

bool is_guest(const Connection& link) {
    if (!link.extension(&xcb_randr_id)) return false;
    const auto monitors =
        answer(link, xcb_randr_get_monitors_reply, xcb_randr_get_monitors(link, link.root(), 1 /* active */));
    if (!monitors || !monitors->nMonitors) return false;
    const auto first = xcb_randr_get_monitors_monitors_iterator(monitors.get()).data->name;
    const auto name = answer(link, xcb_get_atom_name_reply, xcb_get_atom_name(link, first));
    return name && std::string_view(xcb_get_atom_name_name(name.get()), name->name_len).starts_with("XWAYLAND");
}

std::unexpected<Error> no_display() { return fail("нет связи с экраном", missing); }

}  // namespace qz::platform::x11
