#include "platform/power.h"

#include <errno.h>

#include "platform/errors.h"
#include "platform/places.h"
#include "platform/processes.h"
#include "platform/registry.h"
#include "platform/sessions.h"

namespace qz::platform {
namespace {

Result<> run(Path program, std::vector<std::string> arguments) {
    auto child =
        start({.program = std::move(program), .arguments = std::move(arguments), .environment = own_environment()});
    if (!child) return fail(child.error());
    return {};
}

Result<> sign_out() {
    const auto console = console_session();
    if (!console || !console->user) return os_failure("console", ESRCH);
    return run("/usr/bin/loginctl", {"terminate-user", std::to_string(*console->user)});
}

}  // namespace

Result<> request_power(PowerAction action) {
    constexpr const char* names[] = {"lock", "sign-out", "restart", "power-off"};
    if (variable("QZ_POWER") != "1") return write_registry("Power", "Last", names[int(action)]);
    switch (action) {
        case PowerAction::lock:
            return run("/usr/bin/loginctl", {"lock-sessions"});
        case PowerAction::sign_out:
            return sign_out();
        case PowerAction::restart:
            return run("/usr/bin/systemctl", {"reboot"});
        case PowerAction::power_off:
            return run("/usr/bin/systemctl", {"poweroff"});
    }
    return os_failure("power", EINVAL);
}

}  // namespace qz::platform
