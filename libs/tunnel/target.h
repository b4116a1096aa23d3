// Which targets a peer may reach through this PC: the PC itself, or also the private networks around it.
#pragma once
#include <boost/asio/ip/tcp.hpp>
#include <cstdint>
#include <string_view>

#include "base/result.h"

namespace qz::tunnel {

// The address to dial, as far as the session's rights (proto/policy.h) go, or the text of the refusal for the peer.
// Names are never looked up: apart from "localhost" the host must be an IP address.
Result<boost::asio::ip::tcp::endpoint> resolve_target(std::uint32_t rights, std::string_view host, std::uint16_t port);

}  // namespace qz::tunnel
