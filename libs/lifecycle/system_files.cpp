#include "lifecycle/system_files.h"

#include <fmt/format.h>

#include <array>

#include "platform/files.h"

namespace qz::lifecycle {
namespace {

constexpr std::array<std::string_view, system_file_count> places{
    "etc/systemd/system/q-zandrel.service",
    "etc/xdg/autostart/q-zandrel-tray.desktop",
    "usr/share/applications/q-zandrel-admin.desktop",
    "usr/local/share/icons/hicolor/scalable/apps/q-zandrel.svg",
    "usr/share/polkit-1/actions/org.q-zandrel.setup.policy",
    "etc/ufw/applications.d/q-zandrel",
    "etc/firewalld/services/q-zandrel.xml",
    "usr/share/applications/q-zandrel-client.desktop",
};

}  // namespace

platform::Path place_of(SystemFile file) { return platform::system_root() / places[std::size_t(file)]; }

Result<> write_system_file(SystemFile file, std::string_view content) {
    return platform::replace_plain_file(place_of(file), content);
}

Result<> remove_system_file(SystemFile file) {
    std::error_code error;
    std::filesystem::remove(place_of(file), error);
    if (error) return fail(fmt::format("{}: {}", place_of(file).native(), error.message()));
    return {};
}

}  // namespace qz::lifecycle
