#include "display/cursor.h"

#include <xcb/xfixes.h>

#include <string_view>

#include "display/linux/gnome/compositor.h"
#include "display/linux/gnome/pointer.h"
#include "display/linux/x11.h"

namespace qz::platform {
namespace {

// The display refuses to show a shape whose program has ended; most often it is the plain arrow of the desktop.
CursorShape arrow() {
    constexpr std::string_view rows[] = {
        "X           ", "XX          ", "X.X         ", "X..X        ", "X...X       ", "X....X      ", "X.....X     ",
        "X......X    ", "X.......X   ", "X........X  ", "X.........X ", "X......XXXXX", "X...X..X    ", "X..XX..X    ",
        "X.X  X..X   ", "XX   X..X   ", "X     X..X  ", "      X..X  ", "       XX   ",
    };
    CursorShape shape{int(rows[0].size()), int(std::size(rows)), 0, 0, {}};
    for (auto row : rows)
        for (char dot : row)
            append_le<std::uint32_t>(shape.pixels, dot == 'X' ? 0xff000000 : dot == '.' ? 0xffffffff : 0);
    return shape;
}

// Colours come multiplied by their opacity.
std::uint32_t plain(std::uint32_t pixel) {
    std::uint32_t alpha = pixel >> 24, result = alpha << 24;
    if (!alpha) return 0;
    for (int shift : {0, 8, 16}) result |= std::min(((pixel >> shift & 0xff) * 255 + alpha / 2) / alpha, 255u) << shift;
    return result;
}

class DisplayPointer : public CursorWatch::Source {
public:
    std::optional<CursorWatch::Pointer> pointer() override {
        if (!ready()) return {};
        auto place = x11::answer(*link, xcb_query_pointer_reply, xcb_query_pointer(*link, link->root()));
        if (!place) return {};
        while (x11::Owned<xcb_generic_event_t> event{xcb_poll_for_event(*link)})
            if ((event->response_type & 0x7f) == changed_event)
                serial = reinterpret_cast<xcb_xfixes_cursor_notify_event_t*>(event.get())->cursor_serial;
        return CursorWatch::Pointer{place->root_x, place->root_y, serial};
    }

    std::optional<CursorShape> shape() override {
        if (!ready()) return {};
        auto image = x11::answer(*link, xcb_xfixes_get_cursor_image_reply, xcb_xfixes_get_cursor_image(*link));
        if (!image) return link->alive() ? std::optional(arrow()) : std::nullopt;
        CursorShape shape{image->width, image->height, image->xhot, image->yhot, {}};
        auto* pixels = xcb_xfixes_get_cursor_image_cursor_image(image.get());
        shape.pixels.reserve(std::size_t(shape.width) * shape.height * 4);
        for (int i = 0; i < shape.width * shape.height; ++i) append_le(shape.pixels, plain(pixels[i]));
        return shape;
    }

private:
    std::unique_ptr<x11::Connection> link;
    std::uint8_t changed_event = 0;
    std::uint32_t serial = 0;

    // Opens the connection again when it broke.
    bool ready() {
        if (link && link->alive()) return true;
        link = std::make_unique<x11::Connection>();
        if (!link->alive()) return false;
        auto* fixes = link->extension(&xcb_xfixes_id);
        if (!fixes) return false;
        changed_event = fixes->first_event + XCB_XFIXES_CURSOR_NOTIFY;
        x11::answer(*link, xcb_xfixes_query_version_reply, xcb_xfixes_query_version(*link, 5, 0));
        xcb_xfixes_select_cursor_input(*link, link->root(), XCB_XFIXES_CURSOR_NOTIFY_MASK_DISPLAY_CURSOR);
        auto image = x11::answer(*link, xcb_xfixes_get_cursor_image_reply, xcb_xfixes_get_cursor_image(*link));
        serial = image ? image->cursor_serial : 1;
        return true;
    }
};

}  // namespace

CursorWatch::CursorWatch() {
    if (gnome::draws_the_screen())
        source_ = gnome::follow_pointer();
    else
        source_ = std::make_unique<DisplayPointer>();
}
CursorWatch::~CursorWatch() = default;
std::optional<CursorWatch::Pointer> CursorWatch::pointer() { return source_->pointer(); }
std::optional<CursorShape> CursorWatch::shape() { return source_->shape(); }

}  // namespace qz::platform
