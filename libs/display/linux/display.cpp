#include "display/display.h"

#include <unistd.h>
#include <xcb/randr.h>
#include <xcb/screensaver.h>
#include <xcb/shape.h>

#include <array>
#include <optional>
#include <span>

#include "display/linux/gnome/compositor.h"
#include "display/linux/gnome/visit.h"
#include "display/linux/x11.h"

namespace qz::platform {
namespace {

// The window manager's work area of the desktop in view; empty when it names none.
Rect work_area(const x11::Connection& link) {
    auto areas = link.values(link.root(), "_NET_WORKAREA");
    auto current = link.values(link.root(), "_NET_CURRENT_DESKTOP");
    std::size_t at = current.empty() ? 0 : std::size_t(current[0]) * 4;
    if (areas.size() < at + 4) return {};
    return {int(areas[at]), int(areas[at + 1]), int(areas[at + 2]), int(areas[at + 3])};
}

// Without their work areas.
std::vector<Monitor> areas(const x11::Connection& link) {
    std::vector<Monitor> found;
    if (link.extension(&xcb_randr_id)) {
        auto reply =
            x11::answer(link, xcb_randr_get_monitors_reply, xcb_randr_get_monitors(link, link.root(), 1 /* active */));
        if (reply) {
            for (auto at = xcb_randr_get_monitors_monitors_iterator(reply.get()); at.rem;
                 xcb_randr_monitor_info_next(&at))
                found.push_back({{at.data->x, at.data->y, at.data->width, at.data->height}, {}, at.data->primary != 0});
        }
    }
    if (found.empty()) {
        auto size = x11::answer(link, xcb_get_geometry_reply, xcb_get_geometry(link, link.root()));
        if (size) found.push_back({{0, 0, size->width, size->height}, {}, true});
    }
    return found;
}

}  // namespace

std::vector<Monitor> monitors() {
    auto link = x11::shared();
    auto found = link ? areas(*link) : std::vector<Monitor>();
    if (found.empty()) return {};
    if (std::ranges::none_of(found, &Monitor::primary))
        std::ranges::min_element(found, {}, [](auto& monitor) {
            return std::pair(monitor.area.x, monitor.area.y);
        })->primary = true;
    Rect work = work_area(*link);
    for (auto& monitor : found) {
        monitor.work = overlap(monitor.area, work);
        if (monitor.work.empty()) monitor.work = monitor.area;
    }
    return found;
}

Rect desktop_area() {
    Rect all;
    const auto link = x11::shared();
    if (!link) return all;
    for (const auto& monitor : areas(*link)) all = around(all, monitor.area);
    return all;
}

std::uint32_t compositor() {
    const auto link = x11::shared();
    const auto owner = link ? x11::answer(*link, xcb_get_selection_owner_reply,
                                          xcb_get_selection_owner(*link, link->atom("_NET_WM_CM_S0")))
                            : nullptr;
    return owner ? owner->owner : 0;
}

ForegroundWindow foreground_window() {
    auto link = x11::shared();
    if (!link) return {};
    auto active = link->values(link->root(), "_NET_ACTIVE_WINDOW");
    if (active.empty() || !active[0]) return {};
    xcb_window_t window = active[0];
    auto state = x11::answer(*link, xcb_get_window_attributes_reply, xcb_get_window_attributes(*link, window));
    auto size = x11::answer(*link, xcb_get_geometry_reply, xcb_get_geometry(*link, window));
    auto place = x11::answer(*link, xcb_translate_coordinates_reply,
                             xcb_translate_coordinates(*link, window, link->root(), 0, 0));
    if (!state || !size || !place || state->map_state != XCB_MAP_STATE_VIEWABLE) return {};
    Rect frame{place->dst_x, place->dst_y, size->width, size->height};
    if (auto edge = link->values(window, "_NET_FRAME_EXTENTS"); edge.size() == 4) {  // left, right, top, bottom
        frame = {frame.x - int(edge[0]), frame.y - int(edge[2]), frame.width + int(edge[0] + edge[1]),
                 frame.height + int(edge[2] + edge[3])};
    }
    return {window, frame};
}

namespace {

constexpr auto desktop_of_window = "_NET_WM_DESKTOP", desktop_in_view = "_NET_CURRENT_DESKTOP";

bool on_another_desktop(const x11::Connection& link, xcb_window_t window) {
    constexpr std::uint32_t all = ~0u;
    const auto own = link.values(window, desktop_of_window), current = link.values(link.root(), desktop_in_view);
    return !own.empty() && !current.empty() && own[0] != all && own[0] != current[0];
}

// From the bottom up.
std::vector<xcb_window_t> windows_of_root(const x11::Connection& link) {
    const auto tree = x11::answer(link, xcb_query_tree_reply, xcb_query_tree(link, link.root()));
    if (!tree) return {};
    const auto* first = xcb_query_tree_children(tree.get());
    return {first, first + xcb_query_tree_children_length(tree.get())};
}

// The frame that a window manager has put around it, or itself.
xcb_window_t frame_of(const x11::Connection& link, xcb_window_t window) {
    for (;;) {
        const auto tree = x11::answer(link, xcb_query_tree_reply, xcb_query_tree(link, window));
        if (!tree || !tree->parent || tree->parent == link.root()) return window;
        window = tree->parent;
    }
}

// What a specialist draws is a window over the whole screen, of which only the lines are there.
bool is_hole(const x11::Connection& link, xcb_window_t window, int x, int y) {
    if (!link.extension(&xcb_shape_id)) return false;
    const auto shape = x11::answer(link, xcb_shape_get_rectangles_reply,
                                   xcb_shape_get_rectangles(link, window, XCB_SHAPE_SK_BOUNDING));
    if (!shape) return false;
    const std::span parts(xcb_shape_get_rectangles_rectangles(shape.get()),
                          std::size_t(xcb_shape_get_rectangles_rectangles_length(shape.get())));
    return std::ranges::none_of(parts, [&](const xcb_rectangle_t& part) {
        return !overlap({part.x, part.y, part.width, part.height}, {x, y, 1, 1}).empty();
    });
}

bool covers(const x11::Connection& link, xcb_window_t window, int x, int y) {
    const auto state = x11::answer(link, xcb_get_window_attributes_reply, xcb_get_window_attributes(link, window));
    if (!state || state->map_state != XCB_MAP_STATE_VIEWABLE || state->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT)
        return false;
    const auto place = x11::answer(link, xcb_get_geometry_reply, xcb_get_geometry(link, window));
    if (!place || x < place->x || y < place->y || x >= place->x + place->width || y >= place->y + place->height)
        return false;
    if (is_hole(link, window, x - place->x, y - place->y)) return false;
    const auto owner = link.values(window, "_NET_WM_PID");
    return owner.empty() || owner[0] != std::uint32_t(getpid());
}

constexpr std::uint32_t from_a_pager = 2;  // which window managers obey

void wish(const x11::Connection& link, xcb_window_t window, const char* what,
          const std::array<std::uint32_t, 3>& values) {
    xcb_client_message_event_t event{};
    event.response_type = XCB_CLIENT_MESSAGE;
    event.format = 32;
    event.window = window;
    event.type = link.atom(what);
    std::ranges::copy(values, event.data.data32);
    xcb_send_event(link, false, link.root(), XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                   reinterpret_cast<const char*>(&event));
    xcb_flush(link);
}

}  // namespace

bool in_view(std::uint32_t window, const Rect& part) {
    const auto link = x11::shared();
    if (!link || on_another_desktop(*link, window)) return false;
    // A desktop on Wayland doesn't tell where its newer programs are, but that the person works in one.
    if (x11::is_guest(*link) && !foreground_window().id) return false;
    const auto state = x11::answer(*link, xcb_get_window_attributes_reply, xcb_get_window_attributes(*link, window));
    const auto middle =
        x11::answer(*link, xcb_translate_coordinates_reply,
                    xcb_translate_coordinates(*link, window, link->root(), std::int16_t(part.x + part.width / 2),
                                              std::int16_t(part.y + part.height / 2)));
    if (!state || state->map_state != XCB_MAP_STATE_VIEWABLE || !middle) return false;
    const Rect point{middle->dst_x, middle->dst_y, 1, 1};
    if (std::ranges::all_of(monitors(), [&](const auto& monitor) { return overlap(monitor.area, point).empty(); }))
        return false;
    const auto all = windows_of_root(*link);
    const auto own = std::ranges::find(all, frame_of(*link, window));
    return own != all.end() && std::none_of(own + 1, all.end(), [&](xcb_window_t above) {
               return covers(*link, above, middle->dst_x, middle->dst_y);
           });
}

void fetch_into_view(std::uint32_t window) {
    put_in_front(window);
    if (const auto link = x11::shared()) wish(*link, window, "_NET_ACTIVE_WINDOW", {from_a_pager});
}

void put_in_front(std::uint32_t window) {
    const auto link = x11::shared();
    if (!link) return;
    if (on_another_desktop(*link, window))
        wish(*link, window, desktop_of_window, {link->values(link->root(), desktop_in_view)[0], from_a_pager});
    wish(*link, window, "_NET_RESTACK_WINDOW", {from_a_pager});
}

void calm(std::uint32_t window) {
    const auto link = x11::shared();
    if (!link) return;
    constexpr std::uint32_t remove = 0;
    wish(*link, window, "_NET_WM_STATE", {remove, link->atom("_NET_WM_STATE_DEMANDS_ATTENTION")});
}

bool left_button_down() {
    auto link = x11::shared();
    if (!link) return false;
    auto pointer = x11::answer(*link, xcb_query_pointer_reply, xcb_query_pointer(*link, link->root()));
    return pointer && pointer->mask & XCB_BUTTON_MASK_1;
}

struct Visit::Link {
    std::shared_ptr<gnome::Visit> at_gnome;
    std::optional<x11::Connection> display;  // it suspends its saver as long as this lasts
};

Visit::Visit() : link_(std::make_unique<Link>()) {
    if (gnome::draws_the_screen()) {
        link_->at_gnome = gnome::Visit::join();
        return;
    }
    auto& link = link_->display.emplace();
    if (!link.alive() || !link.extension(&xcb_screensaver_id)) return;
    x11::answer(link, xcb_screensaver_query_version_reply, xcb_screensaver_query_version(link, 1, 1));
    xcb_screensaver_suspend(link, 1);
    xcb_flush(link);
}
Visit::~Visit() = default;

bool Visit::dismissed() const { return link_->at_gnome && link_->at_gnome->dismissed(); }

}  // namespace qz::platform
