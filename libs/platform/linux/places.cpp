#include "platform/places.h"

#include <pwd.h>
#include <stdlib.h>
#include <unistd.h>

#include "base/text.h"
#include "platform/linux/json_file.h"
#include "platform/linux/proc.h"

namespace qz::platform {
namespace {

Path home_of(std::uint32_t user) {
    Path home = "/";
    if (auto set = variable("HOME"); user == geteuid() && set && set->starts_with('/'))
        home = *set;
    else if (const auto* known = getpwuid(user); known && known->pw_dir)
        home = known->pw_dir;
    // It may lie behind a link, and what is kept in it is reached without following any.
    std::error_code error;
    const auto real = std::filesystem::canonical(home, error);
    return error ? home : real;
}
Path home() { return home_of(geteuid()); }

constexpr auto machine_records = "/var/lib/q-zandrel-records";

// Everybody's programs work with the service that is installed for all.
bool uses_the_machines() { return geteuid() == 0 || !read_json(Path(machine_records) / "services.json").empty(); }

Path place(const char* name, const char* of_the_machine, bool machines, std::uint32_t user = geteuid()) {
    if (auto root = variable("QZ_PLATFORM_ROOT"); root && !root->empty())
        return std::filesystem::absolute(*root) / name;
    return machines ? Path(of_the_machine) : home_of(user) / ".local/share/q-zandrel-machine" / name;
}

Path configured_or(const char* name, Path usual) {
    const auto set = variable(name);
    return set && set->starts_with('/') ? Path(*set) : usual;
}

}  // namespace

std::optional<std::string> variable(const char* name) {
    const char* value = getenv(name);
    if (!value) return std::nullopt;
    if (!is_utf8(value)) return std::nullopt;
    return value;
}

Path program_data() { return configured_or("PROGRAMDATA", place("data", "/var/lib", uses_the_machines())); }
Path local_data() { return configured_or("LOCALAPPDATA", home() / ".local/share"); }
Path config_folder() { return configured_or("XDG_CONFIG_HOME", home() / ".config"); }
Path program_files() { return place("programs", "/opt", uses_the_machines()); }
Path run_folder() { return run_folder_of(geteuid()); }
Path run_folder_of(std::uint32_t user) { return place("run", "/run/q-zandrel", user == 0, user); }
Path shared_run_folder() { return place("run", "/run/q-zandrel", true); }
Path records() { return place("records", machine_records, uses_the_machines()); }

Path system_root() {
    const auto root = variable("QZ_PLATFORM_ROOT");
    return root && !root->empty() ? std::filesystem::absolute(*root) / "system" : Path("/");
}

Path default_state_dir() {
    std::error_code empty;
    if (auto set = variable("QZ_CLIENT_DIR")) return std::filesystem::absolute(*set, empty);
    return program_data() / "Q-Zandrel";
}

Path own_image() {
    // A build or an installer may put this file aside while it runs.
    static const Path at_start = image_at("/proc/self/exe").value_or(Path());
    return at_start;
}

std::string program_file_name(std::string_view stem) { return std::string(stem); }

}  // namespace qz::platform
