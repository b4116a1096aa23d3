#include "platform/logons.h"

#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "platform/linux/system_bus.h"

namespace qz::platform {
namespace {

using Environment = std::map<std::string, std::string>;

constexpr const char* session_variables[] = {
    "DISPLAY", "XAUTHORITY", "WAYLAND_DISPLAY", "XDG_RUNTIME_DIR", "DBUS_SESSION_BUS_ADDRESS", "PULSE_SERVER",
    "PULSE_COOKIE",
    // How the desktop looks, speaks and is typed on
    "XDG_CURRENT_DESKTOP", "XDG_SESSION_TYPE", "XDG_DATA_DIRS", "XDG_CONFIG_DIRS", "LANG", "LANGUAGE", "LC_ALL",
    "LC_MESSAGES", "LC_TIME", "GTK_IM_MODULE", "QT_IM_MODULE", "XMODIFIERS", "GTK_THEME", "QT_QPA_PLATFORMTHEME",
    "QT_STYLE_OVERRIDE", "QT_SCALE_FACTOR", "XCURSOR_THEME", "XCURSOR_SIZE"};

constexpr std::size_t longest_value = 4096;  // the service reads them all several times a second
// Or a person's programs could keep us from seeing that somebody else is at the screen.
constexpr std::size_t most_of_one = 64 << 10, most_of_all = 64 << 20;  // bytes

Environment environment_of_process(const std::filesystem::path& process, std::size_t& read_of_all) {
    std::ifstream file(process / "environ");
    Environment all;
    std::size_t read = 0;
    for (std::string entry; read < most_of_one && std::getline(file, entry, '\0'); read += entry.size() + 1)
        if (const auto end = entry.find('='); end != entry.npos) all[entry.substr(0, end)] = entry.substr(end + 1);
    read_of_all += read;
    return all;
}

// What programs find display and sound by. logind doesn't know it, so it is taken from the programs that run there.
// On a text console only a display started there counts, not that of the same user's desktop.
Environment environment_of_logon(const std::string& logon, std::uint32_t user, bool text_console) {
    Environment best;
    std::size_t best_rank = 0, read = 0;
    std::error_code error;
    for (const auto& process : std::filesystem::directory_iterator("/proc", error)) {
        struct stat owner;
        if (!isdigit(process.path().filename().string()[0]) || stat(process.path().c_str(), &owner) != 0 ||
            owner.st_uid != user)
            continue;
        if (read >= most_of_all) break;
        const auto all = environment_of_process(process.path(), read);
        const auto value = [&](const char* name) {
            const auto found = all.find(name);
            return found == all.end() ? std::string() : found->second;
        };
        if (!value("DISPLAY").starts_with(':') && value("WAYLAND_DISPLAY").empty()) continue;
        const auto of = value("XDG_SESSION_ID");
        if (of != logon && (text_console || !of.empty())) continue;  // this user is logged on twice
        if (all.contains("QZ_SESSION")) continue;                    // ours, perhaps left from his last logon

        Environment found;
        for (const char* name : session_variables)
            if (auto set = value(name); !set.empty() && set.size() <= longest_value) found[name] = std::move(set);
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

}  // namespace

std::optional<std::vector<Session>> read_logons() {
    const auto connection = logind::connect();
    auto* bus = connection.get();
    if (!bus) return std::nullopt;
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
                        .owner = user,
                        .logon = logon.value<std::uint64_t>(bus, "Timestamp", 't'),
                        .console = logon.id == active.id,
                        .locked = logon.value<int>(bus, "LockedHint", 'b') != 0,
                        .environment = environment_of_logon(id, user, logon.text(bus, "Type") == "tty")};
        if (logon.of_person(bus)) session.user = user;
        all.push_back(std::move(session));
    }
    return all;
}

}  // namespace qz::platform
