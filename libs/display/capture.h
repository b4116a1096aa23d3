// Pictures of the screen, and what changed in them.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "display/display.h"
#include "platform/bell.h"

namespace qz::platform {

// Pixels as blue, green, red and an unused byte; rows without gaps, the top row first. Copies share the pixels, and
// the memory is used for a later picture once nobody holds them.
struct Picture {
    std::shared_ptr<const std::uint8_t> pixels;
    std::uint32_t width = 0, height = 0;
    // It differs from the one with the number `before` in the rows from `top` up to `bottom` only; 0: nobody knows.
    std::uint64_t number = 0, before = 0;
    std::uint32_t top = 0, bottom = 0;

    ByteView bytes() const { return {pixels.get(), std::size_t(width) * height * 4}; }
    explicit operator bool() const { return pixels != nullptr; }
};

// Whether this desktop lets nobody see it, as on Wayland: GNOME's alone does.
bool gives_no_picture();

// Follows one part of the screen; used by one thread. The curtain (overlay.h) is never in the picture: while that is
// up, the picture shows what lies under it. Nor is the pointer, but for GNOME on Wayland with several monitors.
// After an error (the screen changed its size, the display went away) it is of no further use: open another.
class ScreenWatch {
public:
    static Result<std::unique_ptr<ScreenWatch>> open(const Rect& area);
    ~ScreenWatch();

    // The parts that changed since the last call, counted from the area's corner; the first call reports the whole.
    // Waits for a change at most `limit`.
    Result<std::vector<Rect>> changes(std::chrono::milliseconds limit);

    // Waits until something has changed or the bell rings, at most so long.
    void wait(Clock::duration limit, const Bell& bell);

    // The area as it is now. Only what changed since the memory was last filled is read from the display, unless
    // `all` doubts its reports.
    Result<Picture> picture(bool all = false);

    class Source {  // an X11 display, or the compositor that has one as its guest
    public:
        virtual ~Source() = default;
        virtual Result<std::vector<Rect>> changes(std::chrono::milliseconds limit) = 0;
        virtual void wait(Clock::duration limit, const Bell& bell) = 0;
        virtual Result<Picture> picture(bool all) = 0;
    };

private:
    explicit ScreenWatch(std::unique_ptr<Source>);
    std::unique_ptr<Source> source_;
};

// Reads a part of the screen once. Slower, and needs nothing of the display but its pixels.
Result<Picture> read_screen(const Rect& area);

}  // namespace qz::platform
