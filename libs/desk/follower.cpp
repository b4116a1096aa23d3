#include "desk/follower.h"

#include "platform/sessions.h"

namespace qz::desk {

std::optional<platform::Rect> Follower::prepare(bool logon_screen, const platform::Rect& screen) {
    constexpr auto check_every = 1s;  // reading the sessions is not free
    auto now = Clock::now();
    if (!checked_ || now - *checked_ >= check_every) {
        checked_ = now;
        auto own = platform::find_session(platform::own_session());
        logged_on_ = !own || own->user;
        auto desktop = own ? own->desktop() : desktop_;
        switched_ |= std::exchange(desktop_, desktop) != desktop;
    }
    if (desktop_ != "Winlogon") return screen;
    if (!logged_on_ && !logon_screen) return {};
    for (const auto& monitor : platform::monitors())
        if (monitor.primary) return monitor.area;
    return screen;
}

}  // namespace qz::desk
