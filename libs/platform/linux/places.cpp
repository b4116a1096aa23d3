#include "platform/places.h"

#include <pwd.h>
#include <stdlib.h>
#include <unistd.h>

#include "base/text.h"
#include "platform/linux/proc.h"

namespace qz::platform {
namespace {

Path home() {
    Path home = "/";
    if (auto set = variable("HOME"); set && set->starts_with('/'))
        home = *set;
    else if (const auto* user = getpwuid(geteuid()); user && user->pw_dir)
        home = user->pw_dir;
    // It may lie behind a link, and what is kept in it is reached without following any.
    std::error_code error;
    const auto real = std::filesystem::canonical(home, error);
    return error ? home : real;
}

Path machine(const char* moved, const char* for_root, const char* for_user) {
    if (auto root = variable("QZ_PLATFORM_ROOT"); root && !root->empty())
        return std::filesystem::absolute(*root) / moved;
    return !for_user || geteuid() == 0 ? Path(for_root) : home() / ".local/share/q-zandrel-machine" / for_user;
}

Path configured_or(const char* name, Path place) {
    const auto set = variable(name);
    return set && set->starts_with('/') ? Path(*set) : place;
}

}  // namespace

std::optional<std::string> variable(const char* name) {
    const char* value = getenv(name);
    if (!value) return std::nullopt;
    if (!is_utf8(value)) return std::nullopt;
    return value;
}

Path program_data() { return configured_or("PROGRAMDATA", machine("data", "/var/lib", "data")); }
Path local_data() { return configured_or("LOCALAPPDATA", home() / ".local/share"); }
Path config_folder() { return configured_or("XDG_CONFIG_HOME", home() / ".config"); }
Path program_files() { return machine("programs", "/opt", "programs"); }
Path public_folder() { return machine("public", "/srv/public", "public"); }
Path run_folder() { return machine("run", "/run/q-zandrel", "run"); }
Path shared_run_folder() { return machine("run", "/run/q-zandrel", nullptr); }
Path records() { return machine("records", "/var/lib/q-zandrel-records", "records"); }

Path system_root() {
    const auto root = variable("QZ_PLATFORM_ROOT");
    return root && !root->empty() ? std::filesystem::absolute(*root) / "system" : Path("/");
}

Path default_state_dir() {
    std::error_code empty;
    if (auto set = variable("QZ_CLIENT_DIR")) return std::filesystem::absolute(*set, empty);
    return program_data() / "Q-Zandrel";
}

Path own_image() { return image_at("/proc/self/exe").value_or(Path()); }

std::string program_file_name(std::string_view stem) { return std::string(stem); }

}  // namespace qz::platform
