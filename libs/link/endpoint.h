// Socket addresses of UDP and their texts: "192.168.1.20:47230", "[fe80::1]:47230".
#pragma once
#include <boost/asio/ip/udp.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/loop.h"
#include "base/result.h"

namespace qz::link {

using Endpoint = asio::ip::udp::endpoint;
using UdpSocket = asio::ip::udp::socket;

std::optional<Endpoint> parse_endpoint(std::string_view text);
std::string to_text(const Endpoint& endpoint);

// Who has named a host: people can name thousands that nobody answers for, and the service has to find its servers.
enum class NamedBy { service, person };

// Asks the system for the addresses of a name or address text, in its order. Gives up after 10 s.
// `platform::missing` when the name is unknown.
Task<Result<std::vector<Endpoint>>> resolve(std::string host, std::uint16_t port, NamedBy by = NamedBy::service);

}  // namespace qz::link
