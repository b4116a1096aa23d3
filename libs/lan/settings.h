// What the owner of this PC has settled about the local network (records/settings.h).
#pragma once
#include <cstdint>

#include "base/result.h"
#include "lan/allow.h"
#include "platform/places.h"

namespace qz::lan {

using platform::Path;

bool lan_only_enabled(const Path& state_dir);       // no sessions through the server
bool lan_direct_enabled(const Path& state_dir);     // sessions from the local network
bool lan_discovery_enabled(const Path& state_dir);  // this PC shows itself to others

inline constexpr std::uint16_t default_port = 47230;
std::uint16_t configured_lan_port(const Path& state_dir);  // where this PC listens
std::uint16_t lan_port();                                  // where it looks for others

// The subnets that may come in. Fails when the file is not to be trusted or has a line that is no subnet.
Result<std::vector<lan_allow::Cidr>> load_allow_list(const Path& state_dir);

}  // namespace qz::lan
