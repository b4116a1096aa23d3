#include "platform/power.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "platform/errors.h"
#include "platform/linux/system_bus.h"
#include "platform/processes.h"
#include "platform/sessions.h"

namespace qz::platform {
namespace {

constexpr std::chrono::milliseconds lock_wait{3000}, look_again{50};
constexpr auto cinnamon_lock = "org.cinnamon.ScreenSaver";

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

// The screen lock of a desktop that doesn't tell the system when it is locked.
std::string silent_lock(const Session& desktop) {
    const auto name = desktop.environment.find("XDG_CURRENT_DESKTOP");
    if (!desktop.user || name == desktop.environment.end()) return "";
    return name->second == "X-Cinnamon" ? cinnamon_lock : name->second == "MATE" ? "org.mate.ScreenSaver" : "";
}

// A program of the person asks it: the bus there takes no others.
std::string ask_lock(const Session& desktop, const std::string& lock, const char* method,
                     std::initializer_list<std::string> values = {}) {
    const auto person = find_user(*desktop.user);
    int ends[2];
    if (!person || pipe2(ends, O_CLOEXEC) != 0) return "";
    const Handle ours(ends[0]);
    Handle theirs(ends[1]);
    auto path = "/" + lock;
    std::ranges::replace(path, '.', '/');
    Launch question{.program = "/usr/bin/dbus-send",
                    .arguments = {"--session", "--print-reply=literal", "--reply-timeout=3000", "--dest=" + lock, path,
                                  lock + "." + method},
                    .environment = environment_of(*person),
                    .user = *person,
                    .output = theirs.get()};
    question.arguments.insert(question.arguments.end(), values);
    append_session(question.environment, desktop);
    if (!start(question)) return "";
    theirs = {};
    std::string all;
    char part[256];
    for (ssize_t size; (size = read(ours.get(), part, sizeof part)) > 0;) all.append(part, std::size_t(size));
    return all;
}

// Desktops either say so or give way to the sign-in screen.
PowerOutcome wait_for_lock(sd_bus* bus, const logind::Session& session) {
    const auto desktop = console_session().value_or(Session{});
    const auto lock = silent_lock(desktop);
    // It doesn't hear the system's order either.
    if (lock == cinnamon_lock) ask_lock(desktop, lock, "Lock", {"string:"});
    using Steady = std::chrono::steady_clock;
    for (const auto end = Steady::now() + lock_wait; Steady::now() < end; std::this_thread::sleep_for(look_again))
        if (session.value<int>(bus, "LockedHint", 'b') || logind::session_at_the_screen(bus).id != session.id ||
            (!lock.empty() && ask_lock(desktop, lock, "GetActive").contains("true")))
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
