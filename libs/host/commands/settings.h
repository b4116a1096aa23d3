// The settings of this PC as its programs see them.
#pragma once
#include "channel/events.h"
#include "lan/allow.h"

namespace qz::host {

// What the rights of password access say of files and clipboard, and of tunnels.
event::FilePolicy file_policy(std::uint32_t rights);
event::TunnelPolicy tunnel_policy(std::uint32_t rights);

event::LanAllow lan_allow_list(const std::vector<lan_allow::Cidr>& subnets);

}  // namespace qz::host
