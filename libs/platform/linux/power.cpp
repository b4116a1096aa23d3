#include "platform/power.h"

#include <errno.h>

#include <thread>

#include "platform/errors.h"
#include "platform/linux/system_bus.h"

namespace qz::platform {
namespace {

constexpr int looks_at_lock = 60;
constexpr std::chrono::milliseconds look_again{50};

Result<PowerOutcome> outcome(int answer) {
    if (answer >= 0) return PowerOutcome::done;
    switch (-answer) {
        case EACCES:
        case EPERM:
            return fail("нет прав", denied);
        case ENXIO:
            return fail("за этим ПК никто не вошёл", missing);
        case EHOSTUNREACH:
            return fail("в системе нет диспетчера сеансов", missing);
        default:
            return os_failure({}, -answer);
    }
}

// Desktops either say so or give way to the sign-in screen.
PowerOutcome wait_for_lock(sd_bus* bus, const logind::Session& session) {
    for (int look = 0; look < looks_at_lock; ++look, std::this_thread::sleep_for(look_again))
        if (session.value<int>(bus, "LockedHint", 'b') || logind::session_at_the_screen(bus).id != session.id)
            return PowerOutcome::done;
    return PowerOutcome::unconfirmed;
}

}  // namespace

Result<PowerOutcome> request_power(PowerAction action) {
    const auto bus = logind::connect();
    if (!bus) return outcome(-EHOSTUNREACH);
    const auto order = [&](const char* method, const char* types, auto argument) {
        return outcome(sd_bus_call_method(bus.get(), logind::name, logind::root, logind::manager, method, nullptr,
                                          nullptr, types, argument));
    };
    constexpr int ask_nobody = 0;
    if (action == PowerAction::restart) return order("Reboot", "b", ask_nobody);
    if (action == PowerAction::power_off) return order("PowerOff", "b", ask_nobody);
    const auto session = logind::session_at_the_screen(bus.get());
    const bool lock = action == PowerAction::lock;
    if (!session.of_person(bus.get())) return outcome(lock && !session.id.empty() ? 0 : -ENXIO);
    const auto ordered = order(lock ? "LockSession" : "TerminateSession", "s", session.id.c_str());
    return lock && ordered ? wait_for_lock(bus.get(), session) : ordered;
}

}  // namespace qz::platform
