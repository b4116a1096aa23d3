// Pictures of one monitor of a GNOME desktop on Wayland, and the pointer on it.
#pragma once
#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "display/capture.h"
#include "display/cursor.h"

namespace qz::platform::gnome {

// After an error (the person ended it, monitors came or went, the desktop ended) it is of no further use: open another.
class ScreenCast {
public:
    enum class Pointer {
        beside,   // the pictures. Only of a single monitor: the compositor (GNOME 43) crashes when such a one is
                  // switched off, and drops pictures when there are two.
        painted,  // in them
    };
    static Result<std::unique_ptr<ScreenCast>> open(const std::string& connector, Pointer pointer);
    ~ScreenCast();

    // With the pointer beside the pictures. Whoever takes these shares it with those who only follow the pointer.
    static Result<std::shared_ptr<ScreenCast>> of_only_monitor(const std::string& connector, bool for_pictures);
    static void give_back(const std::shared_ptr<ScreenCast>& cast);  // its pictures

    bool over() const;

    // The pictures are one thread's.

    // Where the monitor no longer looks like the last picture(), in stripes of its full width: once for each change;
    // the whole before the first one. Waits for a change at most `limit`.
    Result<std::vector<Rect>> changes(std::chrono::milliseconds limit);
    int handle() const;         // readable once the monitor was drawn again
    Result<Picture> picture();  // as it was last drawn
    void start_over();          // for whoever takes the pictures from now on

    // Any thread may ask for the pointer.

    // On this monitor; nothing while it is elsewhere or hidden.
    std::optional<CursorWatch::Pointer> pointer() const;
    CursorShape shape() const;

private:
    struct State;
    explicit ScreenCast(std::unique_ptr<State>);
    std::unique_ptr<State> state_;
};

}  // namespace qz::platform::gnome
