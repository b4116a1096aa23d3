#include "platform/power.h"

#include <errno.h>

#include "platform/errors.h"
#include "platform/linux/system_bus.h"

namespace qz::platform {
namespace {

Result<> outcome(int answer) {
    if (answer >= 0) return {};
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

}  // namespace

Result<> request_power(PowerAction action) {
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
    if (!session.of_person(bus.get())) return lock && !session.id.empty() ? Result<>() : outcome(-ENXIO);
    return order(lock ? "LockSession" : "TerminateSession", "s", session.id.c_str());
}

}  // namespace qz::platform
