#include "platform/power.h"

#include <errno.h>

#include "platform/errors.h"
#include "platform/places.h"
#include "platform/processes.h"
#include "platform/registry.h"
#include "platform/sessions.h"

namespace qz::platform {
namespace {

constexpr auto answer_limit = 5s;

// These programs only pass the request on, and tell by their exit code whether it was taken.
Result<> run(Path program, std::vector<std::string> arguments) {
    auto child =
        start({.program = std::move(program), .arguments = std::move(arguments), .environment = own_environment()});
    if (!child) return fail(child.error());
    if (child->wait(answer_limit) && child->exit_code() != 0) return os_failure("power", EPERM);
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
