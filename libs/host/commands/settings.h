// The settings of this PC as its programs see them.
#pragma once
#include "channel/sentences.h"
#include "host/host.h"
#include "lan/allow.h"
#include "records/settings.h"

namespace qz::host {

// What the rights of password access say of files and clipboard, and of tunnels.
event::FilePolicy file_policy(std::uint32_t rights);
event::TunnelPolicy tunnel_policy(std::uint32_t rights);

// What the rights of password access become with a choice of the owner's.
std::uint32_t changed_rights(std::uint32_t now, const command::SetPasswordRights& wish);
std::uint32_t changed_rights(std::uint32_t now, const command::SetFilePolicy& wish);
std::uint32_t changed_rights(std::uint32_t now, const command::SetTunnelPolicy& wish);

// Stores a setting off the loop. False when it is not kept; the programs are told so.
Task<bool> keep(Host& host, const settings::Setting& setting, std::string text,
                std::string_view failure = sentence::setting_not_kept);

event::LanAllow lan_allow_list(const std::vector<lan_allow::Cidr>& subnets);

}  // namespace qz::host
