#include "desktop/profile/folder.h"

#include <mutex>
#include <vector>

#include "platform/access.h"

namespace qz::desktop {
namespace {

namespace fs = std::filesystem;
using platform::Path;

// All users of this PC had their files there.
bool is_own(const Path& file) {
    std::error_code error;
    if (!is_regular_file(symlink_status(file, error))) return false;
    const auto opened = platform::open_plain_file(file);
    const auto access = opened ? platform::read_access(*opened) : std::unexpected(opened.error());
    return access && access->owner == platform::own_sid();
}

}  // namespace

Path own_folder() {
    if (platform::variable("QZ_CLIENT_DIR")) return platform::default_state_dir();
    return platform::local_data() / "Q-Zandrel" / "ui";
}

void bring_older_files(const Path& folder) {
    constexpr std::string_view marker = ".legacy-migrated";
    const auto old = platform::default_state_dir();
    std::error_code error;
    if (old == folder || exists(folder / marker, error) || !is_directory(symlink_status(old, error))) return;
    if (create_directories(folder, error); error) return;
    std::vector<std::string> names{
        "recent.txt", "session_defaults.txt",  "colors.txt",  "hotkeys.txt",      "login.txt",   "pins.txt",
        "theme.txt",  "admin-recent-seen.txt", "wizard.done", "license.accepted", "autorun.off", "master.hash"};
    for (const auto& entry : fs::directory_iterator(old, error))
        if (entry.path().native().ends_with("_geom.cfg")) names.push_back(entry.path().filename());
    for (const auto& name : names)
        if (is_own(old / name)) copy_file(old / name, folder / name, error);
    if (const auto opened = platform::hold_folder(folder))
        (void)platform::append_to(*opened, std::string(marker), as_bytes("1"));
}

Path own_file(std::string_view name) {
    static std::once_flag moved;
    std::call_once(moved, [] { bring_older_files(own_folder()); });
    return own_folder() / name;
}

}  // namespace qz::desktop
