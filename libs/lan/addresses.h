// Which addresses belong to a local network, and which of them are this PC's.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "link/endpoint.h"
#include "platform/machine.h"

namespace qz::lan {

using Address = asio::ip::address;
using link::Endpoint;
using link::UdpSocket;

bool private_ip(const Address& address);
bool virtual_adapter(std::string_view name);  // of a VPN, a virtual machine and the like

// This PC's IPv4 addresses that others can dial, those of real adapters if there are any.
std::vector<std::string> local_addrs();
std::vector<std::string> local_addrs(const std::vector<platform::Adapter>& adapters);

// From which of its addresses this PC reaches another one; nothing when it doesn't.
std::optional<Address> address_towards(const Address& other);

// What is sent to all of these reaches every PC of this PC's networks. The first alone goes to one network at most.
std::vector<Address> broadcast_addresses();

}  // namespace qz::lan
