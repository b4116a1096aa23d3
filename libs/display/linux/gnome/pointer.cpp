/*
 * Follows the pointer through a screen cast of the monitor, which it may share with whoever takes
 * the pictures. pointer() opens the cast when needed, and opens another once it is over; shape()
 * uses what is there. With several monitors there is no cast, and the pointer stays at a default
 * value.
 */
#include "display/linux/gnome/pointer.h"

#include "base/clock.h"
#include "display/linux/gnome/compositor.h"
#include "display/linux/gnome/screen_cast.h"
#include "display/linux/gnome/visit.h"

namespace qz::platform::gnome {
namespace {

constexpr auto again_after = 1s;  // what did not open is tried again

class Follower : public CursorWatch::Source {
public:
    std::optional<CursorWatch::Pointer> pointer() override {
        open();
        // From the monitor's pixels to the guest display's: 300 at a density of 1.5 becomes 200.
        // While the cast has no pointer, the last one stands.
        if (cast_)
            if (const auto at = cast_->pointer()) last_ = {int(at->x / density_), int(at->y / density_), at->shape};
        return last_;
    }
    std::optional<CursorShape> shape() override {
        if (cast_) return cast_->shape();
        return CursorShape{1, 1, 0, 0, Bytes(4)};  // it is in the pictures: nothing to see beside them
    }

private:
    void open() {
        // A cast that still runs is kept. Otherwise a try is made at most once a second, as it
        // asks the bus and can wait for the compositor.
        if ((cast_ && !cast_->over()) || elapsed(tried_) < again_after || dismissed()) return;
        tried_ = Clock::now();
        cast_ = nullptr;
        const auto all = outputs();
        if (all.empty()) return;
        if (!all[0].only)
            last_ = CursorWatch::Pointer{};
        else if (auto cast = ScreenCast::of_only_monitor(all[0].connector, false))
            cast_ = *cast, density_ = all[0].density;
    }

    std::shared_ptr<ScreenCast> cast_;
    double density_ = 1;
    Instant tried_;
    std::optional<CursorWatch::Pointer> last_;
};

}  // namespace

std::unique_ptr<CursorWatch::Source> follow_pointer() { return std::make_unique<Follower>(); }

}  // namespace qz::platform::gnome
