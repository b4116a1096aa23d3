// What an installation adds to Debian outside of its own folder, for programs that aren't ours.
#pragma once
#include <string_view>

#include "base/result.h"
#include "platform/places.h"

namespace qz::lifecycle {

enum class SystemFile {
    unit,  // starts the services with the PC
    autostart,
    admin_menu,
    icon,
    raising_rights,
    ufw_profile,
    firewalld_profile,
    client_menu,  // also offers the removal
};
inline constexpr std::size_t system_file_count = 8;

platform::Path place_of(SystemFile file);
Result<> write_system_file(SystemFile file, std::string_view content);
Result<> remove_system_file(SystemFile file);  // also when there is none

}  // namespace qz::lifecycle
