// Which targets a peer may reach through this PC: the PC itself, or also the private networks around it.
#pragma once
#include <boost/asio/ip/tcp.hpp>
#include <cstdint>
#include <string_view>

#include "base/result.h"

namespace qz::tunnel {

// Bits of a session's rights.
inline constexpr std::uint32_t may_reach_this_pc = 0x80;
inline constexpr std::uint32_t may_reach_networks = 0x100;

// The address to dial, or the text of the refusal for the peer. Names are never looked up: apart from
// "localhost" the host must be an IP address.
Result<boost::asio::ip::tcp::endpoint> resolve_target(std::uint32_t rights, std::string_view host, std::uint16_t port);

}  // namespace qz::tunnel
