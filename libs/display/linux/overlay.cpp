#include "display/overlay.h"

#include <X11/Xft/Xft.h>
#include <X11/extensions/shape.h>

#include <algorithm>

#include "display/linux/curtain.h"
#include "display/linux/x11.h"
#include "display/linux/xlib.h"
#include "platform/errors.h"

namespace qz::platform {
namespace {

// Draws into a pixmap that becomes the window's background, so the display repaints it without us. The same strokes go
// into a mask, which cuts the window out.
class Paper final : public Canvas {
public:
    Paper(::Display* display, ::Window window, const Rect& size) : display_(display) {
        int screen = DefaultScreen(display);
        colours_ = XCreatePixmap(display, window, size.width, size.height, DefaultDepth(display, screen));
        ink_ = XCreateGC(display, colours_, 0, nullptr);
        mask_ = XCreatePixmap(display, window, size.width, size.height, 1);
        hole_ = XCreateGC(display, mask_, 0, nullptr);
        XFillRectangle(display, mask_, hole_, 0, 0, size.width, size.height);
        XSetForeground(display, hole_, 1);
        text_ = XftDrawCreate(display, colours_, DefaultVisual(display, screen), DefaultColormap(display, screen));
    }
    Paper(const Paper&) = delete;
    ~Paper() {
        XftDrawDestroy(text_);
        XFreeGC(display_, ink_);
        XFreeGC(display_, hole_);
        XFreePixmap(display_, colours_);
        XFreePixmap(display_, mask_);
    }
    void put_on(::Window window) const {
        XSetWindowBackgroundPixmap(display_, window, colours_);
        XShapeCombineMask(display_, window, ShapeBounding, 0, 0, mask_, ShapeSet);
        XClearWindow(display_, window);
    }

    Result<Picture> picture(const Rect& size) const {
        const std::unique_ptr<XImage, int (*)(XImage*)> image(
            XGetImage(display_, colours_, 0, 0, size.width, size.height, AllPlanes, ZPixmap),
            [](XImage* image) { return XDestroyImage(image); });
        if (!image || image->bits_per_pixel != 32) return os_failure("XGetImage", EIO);
        const auto pixels =
            std::make_shared<Bytes>(image->data, image->data + std::size_t(size.width) * size.height * 4);
        return Picture{{pixels, pixels->data()}, std::uint32_t(size.width), std::uint32_t(size.height)};
    }

    void fill(const Rect& area, Colour colour) override {
        each(colour,
             [&](Drawable on, GC pen) { XFillRectangle(display_, on, pen, area.x, area.y, area.width, area.height); });
    }
    void disc(const Rect& around, Colour colour) override {
        constexpr int whole = 360 * 64;
        int width = around.width - 1, height = around.height - 1;
        each(colour,
             [&](Drawable on, GC pen) { XFillArc(display_, on, pen, around.x, around.y, width, height, 0, whole); });
        each(0, [&](Drawable on, GC pen) { XDrawArc(display_, on, pen, around.x, around.y, width, height, 0, whole); });
    }
    void line(std::span<const Point> points, int width, Colour colour) override {
        std::vector<XPoint> places;
        for (auto point : points) places.push_back({short(point.x), short(point.y)});
        each(colour, [&](Drawable on, GC pen) {
            XSetLineAttributes(display_, pen, width, LineSolid, CapRound, JoinRound);
            XDrawLines(display_, on, pen, places.data(), int(places.size()), CoordModeOrigin);
            XSetLineAttributes(display_, pen, 0, LineSolid, CapButt, JoinMiter);
        });
    }
    void text(const Rect& area, std::string_view text, Font look, Colour colour, bool centred) override {
        XftFont* font = XftFontOpen(display_, DefaultScreen(display_), XFT_FAMILY, XftTypeString, "sans",
                                    XFT_PIXEL_SIZE, XftTypeDouble, double(look.height), XFT_WEIGHT, XftTypeInteger,
                                    look.bold ? XFT_WEIGHT_DEMIBOLD : XFT_WEIGHT_MEDIUM, FC_WIDTH, XftTypeInteger,
                                    FC_WIDTH_CONDENSED, nullptr);
        if (!font) return;
        auto width = [&](const std::string& line) {
            XGlyphInfo size;
            XftTextExtentsUtf8(display_, font, reinterpret_cast<const FcChar8*>(line.data()), int(line.size()), &size);
            return int(size.xOff);
        };
        std::string line(text);
        for (std::string kept = line; width(line) > area.width && !kept.empty(); line = kept + "…") {
            while ((kept.back() & 0xc0) == 0x80) kept.pop_back();  // the rest of a letter of several bytes
            kept.pop_back();
        }
        int x = area.x + (centred ? (area.width - width(line)) / 2 : 0);
        int y = area.y + (area.height + font->ascent - font->descent) / 2;
        auto part = [&](int shift) { return std::uint16_t((colour >> shift & 0xff) * 0x101); };
        XftColor paint{colour, {part(16), part(8), part(0), 0xffff}};
        XftDrawStringUtf8(text_, &paint, font, x, y, reinterpret_cast<const FcChar8*>(line.data()), int(line.size()));
        XftFontClose(display_, font);
    }

private:
    void each(Colour colour, auto draw) {
        XSetForeground(display_, ink_, colour);
        draw(colours_, ink_);
        draw(mask_, hole_);
    }

    ::Display* display_;
    Pixmap colours_, mask_;
    GC ink_, hole_;
    XftDraw* text_;
};

}  // namespace

Result<Picture> draw_picture(int width, int height, const std::function<void(Canvas&)>& draw) {
    const auto display = x11::open_xlib();
    if (!display) return x11::no_display();
    const Rect size{0, 0, width, height};
    Paper paper(display.get(), DefaultRootWindow(display.get()), size);
    draw(paper);
    return paper.picture(size);
}

struct Overlay::State {
    x11::Xlib display;
    std::unique_ptr<x11::Curtain> curtain;
};

Result<std::unique_ptr<Overlay>> Overlay::open() {
    auto state = std::make_unique<State>();
    state->display = x11::open_xlib();
    if (!state->display) return x11::no_display();
    return std::unique_ptr<Overlay>(new Overlay(std::move(state)));
}
Overlay::Overlay(std::unique_ptr<State> state) : state_(std::move(state)) {}
Overlay::~Overlay() = default;

Overlay::Window Overlay::make(std::string_view title) {
    auto* display = state_->display.get();
    XSetWindowAttributes values{};
    values.override_redirect = True;
    ::Window window = XCreateWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, CopyFromParent, InputOutput,
                                    CopyFromParent, CWOverrideRedirect, &values);
    std::string name(title);
    XStoreName(display, window, name.c_str());
    XShapeCombineRectangles(display, window, ShapeInput, 0, 0, nullptr, 0, ShapeSet, Unsorted);
    return Window(window);
}

void Overlay::draw(Window window, const Rect& place, const std::function<void(Canvas&)>& picture) {
    auto* display = state_->display.get();
    XMoveResizeWindow(display, window, place.x, place.y, place.width, place.height);
    Paper paper(display, window, place);
    picture(paper);
    paper.put_on(window);
}

void Overlay::show(Window window, const Rect& place) {
    XMoveWindow(state_->display.get(), window, place.x, place.y);
    XMapRaised(state_->display.get(), window);
    XSync(state_->display.get(), False);
}

void Overlay::hide(Window window) {
    XUnmapWindow(state_->display.get(), window);
    XSync(state_->display.get(), False);
}

Result<> Overlay::raise_curtain() {
    // It would hide the screen from whoever watches it too.
    if (const auto link = x11::shared(); link && x11::is_guest(*link))
        return fail("рабочий стол на Wayland этого не позволяет", denied);
    auto curtain = x11::Curtain::raise();
    if (!curtain) return std::unexpected(curtain.error());
    state_->curtain = std::move(*curtain);
    return {};
}
void Overlay::drop_curtain() { state_->curtain = nullptr; }

Result<> Overlay::wait(const Bell& bell, std::chrono::milliseconds limit) {
    auto* display = state_->display.get();
    const bool idle = x11::alive(display) && !XPending(display);
    bell.wait(idle ? limit : 0ms, {ConnectionNumber(display), state_->curtain ? state_->curtain->handle() : -1});
    if (!x11::alive(display)) return x11::no_display();
    for (XEvent event; XPending(display);) XNextEvent(display, &event);
    if (state_->curtain) state_->curtain->keep();
    return {};
}

void keep_above_curtain(std::uint32_t window) {
    if (const auto link = x11::shared()) x11::keep_above_curtain(*link, window);
}

}  // namespace qz::platform
