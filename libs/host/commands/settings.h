// The settings of this PC as its programs see them.
#pragma once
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

// Why a setting is not taken: the programs are told so.
std::unexpected<Error> refuse(Host& host, std::string why);
// Stores it off the loop, or refuses it with the text `failure`.
Task<Result<>> keep(Host& host, const settings::Setting& setting, std::string text,
                    std::string failure = "Настройка не сохранилась");

event::LanAllow lan_allow_list(const std::vector<lan_allow::Cidr>& subnets);

}  // namespace qz::host
