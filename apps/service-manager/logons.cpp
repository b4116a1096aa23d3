#include "logons.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "diag/log.h"
#include "diag/tasks.h"
#include "platform/linux/system_bus.h"
#include "platform/sessions.h"

using namespace qz;
using platform::Session;
namespace logind = platform::logind;

namespace {

using Environment = std::map<std::string, std::string>;

constexpr auto look_again = 1s;       // at a desktop that is starting: no signal tells when it is up,
constexpr auto settles_within = 30s;  // and until then only programs left from the last one may be found
constexpr auto connect_again = 10s;   // where there is no logind

Environment environment_of_process(const std::filesystem::path& process) {
    std::ifstream file(process / "environ");
    Environment all;
    for (std::string entry; std::getline(file, entry, '\0');)
        if (const auto end = entry.find('='); end != entry.npos) all[entry.substr(0, end)] = entry.substr(end + 1);
    return all;
}

// What programs find display and sound by. logind doesn't know it, so it is taken from the programs that run there.
// On a text console only a display started there counts, not that of the same user's desktop.
Environment environment_of_logon(const std::string& logon, std::uint32_t user, bool text_console) {
    Environment best;
    std::size_t best_rank = 0;
    std::error_code error;
    for (const auto& process : std::filesystem::directory_iterator("/proc", error)) {
        struct stat owner;
        if (!isdigit(process.path().filename().string()[0]) || stat(process.path().c_str(), &owner) != 0 ||
            owner.st_uid != user)
            continue;
        const auto all = environment_of_process(process.path());
        const auto value = [&](const char* name) {
            const auto found = all.find(name);
            return found == all.end() ? std::string() : found->second;
        };
        if (!value("DISPLAY").starts_with(':') && value("WAYLAND_DISPLAY").empty()) continue;
        const auto of = value("XDG_SESSION_ID");
        if (of != logon && (text_console || !of.empty())) continue;  // this user is logged on twice
        if (all.contains("QZ_SESSION")) continue;                    // ours, perhaps left from his last logon

        Environment found;
        for (const char* name : {"DISPLAY", "XAUTHORITY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR",
                                 "DBUS_SESSION_BUS_ADDRESS", "PULSE_SERVER", "PULSE_COOKIE"})
            if (auto set = value(name); !set.empty()) found[name] = std::move(set);
        const auto rank = found.size() + (of.empty() ? 0 : 100);
        if (rank <= best_rank) continue;
        best_rank = rank;
        best = std::move(found);
    }
    return best;
}

// "12", or "c12" for those that the system numbers by itself.
std::uint32_t number_of(std::string_view logon) {
    const bool own = logon.starts_with('c');
    return std::strtoul(logon.data() + own, nullptr, 10) | std::uint32_t(own) << 31;
}

std::optional<std::vector<Session>> read_logons(sd_bus* bus) {
    const auto active = logind::session_at_the_screen(bus);
    sd_bus_message* answer = nullptr;
    if (sd_bus_call_method(bus, logind::name, logind::root, logind::manager, "ListSessions", nullptr, &answer, "") < 0)
        return std::nullopt;
    const logind::Message list(answer);
    std::vector<Session> all;
    const char *id, *name, *seat, *path;
    std::uint32_t user;
    sd_bus_message_enter_container(answer, 'a', "(susso)");
    while (sd_bus_message_read(answer, "(susso)", &id, &user, &name, &seat, &path) > 0) {
        if (!*seat) continue;  // over the network, or nobody's
        const logind::Session logon{id, path};
        if (const auto state = logon.text(bus, "State"); state.empty() || state == "closing") continue;
        Session session{.id = number_of(id),
                        .logon = logon.value<std::uint64_t>(bus, "Timestamp", 't'),
                        .console = logon.id == active.id,
                        .locked = logon.value<int>(bus, "LockedHint", 'b') != 0,
                        .environment = environment_of_logon(id, user, logon.text(bus, "Type") == "tty")};
        if (logon.of_person(bus)) session.user = user;
        all.push_back(std::move(session));
    }
    return all;
}

bool is_starting(const Session& session) { return session.console && session.environment.empty(); }

// Until the bus or logind has gone.
void follow(sd_bus* bus, const std::stop_token& stop) {
    constexpr auto signals = "type='signal',sender='org.freedesktop.login1',path_namespace='/org/freedesktop/login1'";
    if (sd_bus_add_match(
            bus, nullptr, signals, [](auto...) { return 0; }, nullptr) < 0)
        return;
    std::optional<std::vector<Session>> known;
    Instant changed;
    bool look = true;
    for (int done = 0; done >= 0 && !stop.stop_requested();) {
        if (std::exchange(look, false)) {
            auto now = read_logons(bus);
            if (!now) return;
            if (now != known) {
                if (const auto kept = platform::set_sessions(*now); !kept) return diag("сеансы: {}", kept.error().text);
                changed = Clock::now();
            }
            known = std::move(now);
        }
        while ((done = sd_bus_process(bus, nullptr)) > 0) look = true;
        if (done < 0 || look) continue;
        sd_bus_wait(bus, std::chrono::microseconds(look_again).count());
        look = elapsed(changed) < settles_within || std::ranges::any_of(*known, is_starting);
    }
}

}  // namespace

void follow_logons(std::stop_token stop) {
    for (; !stop.stop_requested(); pause(connect_again, stop))
        if (const auto bus = logind::connect()) follow(bus.get(), stop);
    platform::forget_sessions();
}
