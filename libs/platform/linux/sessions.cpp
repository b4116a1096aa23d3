#include "platform/sessions.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>

#include "platform/errors.h"
#include "platform/linux/json_file.h"
#include "platform/places.h"

namespace qz::platform {
namespace {

constexpr auto table = "sessions.json";

Json to_json(const Session& session) {
    return {{"id", session.id},
            {"user", session.user ? Json(*session.user) : Json()},
            {"owner", session.owner},
            {"logon", session.logon},
            {"console", session.console},
            {"locked", session.locked},
            {"environment", session.environment}};
}

Session from_json(const Json& json) {
    Session session;
    json.at("id").get_to(session.id);
    if (const auto& user = json.at("user"); !user.is_null()) session.user = user.get<std::uint32_t>();
    session.owner = json.value("owner", session.user.value_or(0));
    json.at("logon").get_to(session.logon);
    json.at("console").get_to(session.console);
    json.at("locked").get_to(session.locked);
    json.at("environment").get_to(session.environment);
    return session;
}

// Desktops name their programs a screen of it too: ":0.0".
std::string without_screen(std::string display) {
    const auto colon = display.rfind(':');
    if (colon != std::string::npos) display.resize(std::min(display.find('.', colon), display.size()));
    return display;
}

std::optional<Session> session_of_environment() {
    Session session{.user = geteuid()};
    for (const char* name : {"DISPLAY", "XAUTHORITY", "XDG_RUNTIME_DIR", "XDG_CURRENT_DESKTOP",
                             "DBUS_SESSION_BUS_ADDRESS", "PULSE_SERVER", "PULSE_COOKIE", "LANG", "LC_ALL"})
        if (auto value = variable(name); value && !value->empty()) session.environment[name] = *value;
    if (session.display().empty()) return std::nullopt;

    struct stat file;
    // The display belongs to whoever owns its key, also when the service was started with all rights.
    if (auto key = session.environment.find("XAUTHORITY");
        key != session.environment.end() && stat(key->second.c_str(), &file) == 0)
        session.user = file.st_uid;
    // Every logon starts a display of its own.
    const auto number = session.display().substr(1);
    if (session.display().starts_with(':') && stat(("/tmp/.X11-unix/X" + number).c_str(), &file) == 0)
        session.logon = std::uint64_t(file.st_ctim.tv_sec) * 1'000'000'000 + file.st_ctim.tv_nsec;
    return session;
}

// Tells a table from the next one: each is a file of its own.
using File = std::array<std::int64_t, 5>;
std::optional<File> file_at(const Path& path) {
    struct stat file;
    if (stat(path.c_str(), &file) != 0) return std::nullopt;
    return File{std::int64_t(file.st_dev), std::int64_t(file.st_ino), file.st_size, file.st_ctim.tv_sec,
                file.st_ctim.tv_nsec};
}

std::optional<Session> first(auto matches) {
    const auto all = sessions();
    const auto found = std::ranges::find_if(all, matches);
    return found == all.end() ? std::nullopt : std::optional(*found);
}

}  // namespace

std::string Session::display() const {
    const auto found = environment.find("DISPLAY");
    return found == environment.end() ? "" : without_screen(found->second);
}

std::vector<Session> sessions() {
    for (const auto& folder : {run_folder(), shared_run_folder()}) {
        const auto file = file_at(folder / table);
        if (!file) continue;
        thread_local std::pair<File, std::vector<Session>> last;  // asked for many times a second, and seldom changed
        if (last.first == *file) return last.second;
        std::vector<Session> all;
        try {
            const auto json = read_json(folder / table);
            if (json.empty()) continue;
            for (const auto& each : json.at("sessions")) all.push_back(from_json(each));
        } catch (const Json::exception&) {
            return {};
        }
        last = {*file, all};
        return all;
    }
    if (auto session = session_of_environment()) return {std::move(*session)};
    return {};
}

std::optional<Session> console_session() {
    return first([](const Session& s) { return s.console; });
}
std::optional<Session> find_session(std::uint32_t id) {
    return first([=](const Session& s) { return s.id == id; });
}
std::optional<Session> session_of_user(std::uint32_t user) {
    if (auto console = console_session(); console && console->user == user) return console;
    return first([=](const Session& s) { return s.user == user; });
}

std::uint32_t own_session() {
    if (const auto given = variable("QZ_SESSION")) return std::strtoul(given->c_str(), nullptr, 10);
    if (variable("QZ_SERVICE_CONTROL")) return 0;
    const auto display = without_screen(variable("DISPLAY").value_or(""));
    if (display.empty()) return 0;
    auto here = first([&](const Session& s) { return s.display() == display; });
    // A new desktop starts its programs before the table has its display.
    if (!here) here = first([](const Session& s) { return s.user == geteuid() && s.display().empty(); });
    return here ? here->id : 0;
}

Result<> set_sessions(std::span<const Session> sessions) {
    return change_json(run_folder() / table, [&](Json& json) -> Result<> {
        json["sessions"] = Json::array();
        for (const auto& session : sessions) json["sessions"].push_back(to_json(session));
        return {};
    });
}

void forget_sessions() {
    std::error_code ignored;
    std::filesystem::remove(run_folder() / table, ignored);
}

Result<ByteArray<16>> boot_id() {
    std::ifstream file("/proc/sys/kernel/random/boot_id");
    std::string text;
    file >> text;
    std::erase(text, '-');
    ByteArray<16> id;
    if (text.size() != 2 * id.size()) return os_failure("boot_id", EIO);
    for (std::size_t i = 0; i < id.size(); ++i) id[i] = std::stoul(text.substr(2 * i, 2), nullptr, 16);
    return id;
}

}  // namespace qz::platform
