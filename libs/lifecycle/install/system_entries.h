// How the people and the programs of this PC find an installed Q-Zandrel: the menu, the start when somebody signs in,
// the question for an administrator's password, the firewall.
#pragma once
#include <string_view>

#include "base/result.h"
#include "platform/places.h"

namespace qz::install {

Result<> add_system_entries(const platform::Path& install_dir, std::string_view icon, bool starts_at_sign_in);

}  // namespace qz::install
