// A bar above everything on the screen while specialists work here and the window is out of sight: who it is, what they
// may do, for how long, and a button that ends it.
#pragma once
#include "desktop/link/window_state.h"
#include "screen/overlay.h"

namespace qz::desktop {

std::optional<overlay::BannerInfo> session_banner(const WindowState& state);

class SessionBanner {
public:
    explicit SessionBanner(std::function<void()> end) : end_(std::move(end)) {}  // called on a thread of the banner
    ~SessionBanner();
    void show(std::optional<overlay::BannerInfo> banner);  // nothing: it goes

private:
    std::function<void()> end_;
    std::optional<overlay::BannerInfo> shown_;
};

}  // namespace qz::desktop
