// Windows over everything that the person has on his screen. They never take the focus, and no window manager touches
// them. The thread that opened an Overlay uses it; all of it ends with the process.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "display/capture.h"
#include "platform/bell.h"

namespace qz::platform {

using Colour = std::uint32_t;  // 0xRRGGBB
struct Point {
    int x = 0, y = 0;
};

// Draws one window's picture; places count from its corner.
class Canvas {
public:
    virtual void fill(const Rect& area, Colour colour) = 0;
    virtual void disc(const Rect& around, Colour colour) = 0;  // with a thin black edge
    virtual void line(std::span<const Point> points, int width, Colour colour) = 0;
    // One line, in the middle of the area's height; what doesn't fit is cut and ends in "…".
    struct Font {
        int height = 14;  // pixels
        bool bold = false;
    };
    virtual void text(const Rect& area, std::string_view text, Font font, Colour colour, bool centred) = 0;

protected:
    ~Canvas() = default;
};

// A picture that is on no screen.
Result<Picture> draw_picture(int width, int height, const std::function<void(Canvas&)>& draw);

class Overlay {
public:
    static Result<std::unique_ptr<Overlay>> open();
    ~Overlay();

    using Window = std::uint32_t;  // only what is drawn on it is there, and clicks go through it
    Window make(std::string_view title);
    void draw(Window window, const Rect& place, const std::function<void(Canvas&)>& picture);
    void show(Window window, const Rect& place);  // on top of all others
    void hide(Window window);

    // Makes the whole desktop black. Clicks and keys reach what lies under it, and captured pictures (capture.h) show
    // that.
    Result<> raise_curtain();
    void drop_curtain();

    // Waits for the bell or the end of `limit`. An error: the display is gone, and this with it.
    Result<> wait(const Bell& bell, std::chrono::milliseconds limit);

private:
    struct State;
    explicit Overlay(std::unique_ptr<State>);
    std::unique_ptr<State> state_;
};

// The curtain of any Overlay leaves this window free; nothing happens without a display.
void keep_above_curtain(std::uint32_t window);

}  // namespace qz::platform
