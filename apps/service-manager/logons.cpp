#include "logons.h"

#include <algorithm>

#include "diag/log.h"
#include "diag/tasks.h"
#include "platform/bell.h"
#include "platform/linux/system_bus.h"
#include "platform/logons.h"

using namespace qz;
using platform::Session;
namespace logind = platform::logind;

namespace {

constexpr auto look_again = 1s;       // at a desktop that is starting: no signal tells when it is up
constexpr auto settles_within = 30s;  // a new desktop: until then programs left from the last one may be all there is
constexpr auto look_on = 10s;         // at a desktop that takes longer, or a text console, which may get one
constexpr auto connect_again = 10s;   // where there is no logind

bool is_starting(const Session& session) { return session.console && session.environment.empty(); }

// Until the bus or logind has gone.
void follow(sd_bus* bus, const std::stop_token& stop) {
    constexpr auto signals = "type='signal',sender='org.freedesktop.login1',path_namespace='/org/freedesktop/login1'";
    if (sd_bus_add_match(bus, nullptr, signals, [](auto...) { return 0; }, nullptr) < 0) return;
    const platform::Bell bell;
    const std::stop_callback ends(stop, [&] { bell.ring(); });
    std::optional<std::vector<Session>> known;
    Instant changed;
    bool look = true;
    for (int done = 0; done >= 0 && !stop.stop_requested();) {
        if (std::exchange(look, false)) {
            auto now = platform::read_logons();
            if (!now) return;
            if (now != known) {
                if (const auto kept = platform::set_sessions(*now); !kept) return diag("сеансы: {}", kept.error().text);
                changed = Clock::now();
            }
            known = std::move(now);
        }
        while ((done = sd_bus_process(bus, nullptr)) > 0) look = true;
        if (done < 0 || look) continue;
        const bool settles = elapsed(changed) < settles_within;
        look = settles || std::ranges::any_of(*known, is_starting);
        bell.wait(settles ? look_again : look ? look_on : Clock::duration::max(), {sd_bus_get_fd(bus)});
    }
}

}  // namespace

void follow_logons(std::stop_token stop) {
    for (; !stop.stop_requested(); pause(connect_again, stop))
        if (const auto bus = logind::connect()) follow(bus.get(), stop);
    platform::forget_sessions();
}
