#include "display/linux/gnome/pointer.h"

#include <algorithm>

#include "base/clock.h"
#include "display/linux/gnome/compositor.h"
#include "display/linux/gnome/screen_cast.h"
#include "display/linux/gnome/visit.h"

namespace qz::platform::gnome {
namespace {

constexpr auto again_after = 1s;  // what did not open is tried again

// The compositor tells the pointer to each monitor's stream while it is there.
class Follower : public CursorWatch::Source {
public:
    std::optional<CursorWatch::Pointer> pointer() override {
        if (std::ranges::any_of(monitors_, [](auto& monitor) { return monitor.cast->over(); })) monitors_.clear();
        open();
        for (const auto& [area, cast] : monitors_) {
            const auto at = cast->pointer();
            if (!at) continue;
            // A stream that has told no shape yet goes on with that of the other one.
            if (at->shape && (told_by_ != cast.get() || told_ != at->shape)) {
                told_by_ = cast.get(), told_ = at->shape;
                shape_ = cast->shape(), ++shapes_;
            }
            last_ = CursorWatch::Pointer{area.x + at->x, area.y + at->y, shapes_};
            break;
        }
        return last_;
    }
    std::optional<CursorShape> shape() override { return shape_; }

private:
    struct Monitor {
        Rect area;
        std::shared_ptr<ScreenCast> cast;
    };

    void open() {
        if (!monitors_.empty() || elapsed(tried_) < again_after || dismissed()) return;
        tried_ = Clock::now();
        const auto all = outputs();
        for (const auto& output : all) {
            if (all.size() == 1) {
                if (auto cast = ScreenCast::of_only_monitor(output.connector, false))
                    monitors_.push_back({output.area, *cast});
            } else if (auto cast = ScreenCast::open(output.connector, ScreenCast::Wanted::pointer)) {
                monitors_.push_back({output.area, std::move(*cast)});
            }
        }
    }

    std::vector<Monitor> monitors_;
    Instant tried_;
    std::optional<CursorWatch::Pointer> last_;
    std::optional<CursorShape> shape_;
    std::uint32_t shapes_ = 0, told_ = 0;
    const ScreenCast* told_by_ = nullptr;
};

}  // namespace

std::unique_ptr<CursorWatch::Source> follow_pointer() { return std::make_unique<Follower>(); }

}  // namespace qz::platform::gnome
