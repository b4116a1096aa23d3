#include "display/linux/gnome/watch.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "display/linux/gnome/compositor.h"
#include "display/linux/gnome/screen_cast.h"
#include "display/linux/gnome/visit.h"
#include "display/linux/sheet.h"

namespace qz::platform::gnome {
namespace {

constexpr auto first_picture = std::chrono::seconds(2);

// A part of a monitor's picture, without gaps between its rows.
Picture cut(const Picture& whole, const Rect& part) {
    if (part == Rect{0, 0, int(whole.width), int(whole.height)}) return whole;
    const std::size_t row = std::size_t(part.width) * 4;
    const auto pixels = std::make_shared<Bytes>(row * part.height);
    for (int y = 0; y < part.height; ++y)
        std::memcpy(pixels->data() + y * row, whole.pixels.get() + (std::size_t(part.y + y) * whole.width + part.x) * 4,
                    row);
    return {{pixels, pixels->data()}, std::uint32_t(part.width), std::uint32_t(part.height)};
}

class Watch : public ScreenWatch::Source {
public:
    explicit Watch(const Rect& area) : area_(area) {}
    ~Watch() override { ScreenCast::give_back(cast_); }

    Result<> open() {
        if (dismissed()) return no_picture();
        const auto all = outputs();
        const auto output =
            std::ranges::find_if(all, [&](auto& one) { return !area_.empty() && overlap(one.area, area_) == area_; });
        if (output == all.end()) return no_picture();
        ScreenCast::give_back(cast_);
        if (output->only) {
            auto opened = ScreenCast::of_only_monitor(output->connector, true);
            if (!opened) return std::unexpected(opened.error());
            cast_ = std::move(*opened);
            cast_->start_over();
        } else {
            auto opened = ScreenCast::open(output->connector, ScreenCast::Pointer::painted);
            if (!opened) return std::unexpected(opened.error());
            cast_ = std::move(*opened);
        }
        const auto pixels = [&](int length) { return int(std::lround(length * output->density)); };
        part_ = {pixels(area_.x - output->area.x), pixels(area_.y - output->area.y), pixels(area_.width) & ~1,
                 pixels(area_.height) & ~1};
        const auto drawn = cast_->changes(std::chrono::milliseconds(first_picture));
        if (!drawn || drawn->empty()) return no_picture();
        opened_ = true;
        return {};
    }

    Result<std::vector<Rect>> changes(std::chrono::milliseconds limit) override {
        const Rect whole{0, 0, part_.width, part_.height};
        if (std::exchange(opened_, false)) return std::vector{whole};
        const auto changed = cast_->changes(limit);
        if (!changed) {  // monitors came or went, which this one may have outlived
            if (const auto again = open(); !again) return std::unexpected(again.error());
            opened_ = false;
            return std::vector{whole};
        }
        std::vector<Rect> seen;
        for (const auto& one : *changed)
            if (const auto both = overlap(one, part_); !both.empty())
                seen.push_back({both.x - part_.x, both.y - part_.y, both.width, both.height});
        return seen;
    }
    void wait(Clock::duration limit, const Bell& bell) override { bell.wait(limit, {cast_->handle()}); }
    Result<Picture> picture(bool) override {
        auto whole = cast_->picture();
        return whole ? cut(*whole, part_) : whole;
    }

private:
    const Rect area_;
    Rect part_;  // of the monitor
    std::shared_ptr<ScreenCast> cast_;
    bool opened_ = false;  // and not reported yet
};

}  // namespace

Result<std::unique_ptr<ScreenWatch::Source>> watch(const Rect& area) {
    auto watch = std::make_unique<Watch>(area);
    if (auto opened = watch->open(); !opened) return std::unexpected(opened.error());
    return watch;
}

}  // namespace qz::platform::gnome
