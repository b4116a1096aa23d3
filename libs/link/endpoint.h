// Socket addresses of UDP and their texts: "192.168.1.20:47230", "[fe80::1]:47230".
#pragma once
#include <boost/asio/ip/udp.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "base/loop.h"

namespace qz::link {

using Endpoint = asio::ip::udp::endpoint;
using UdpSocket = asio::ip::udp::socket;

std::optional<Endpoint> parse_endpoint(std::string_view text);
std::string to_text(const Endpoint& endpoint);

}  // namespace qz::link
