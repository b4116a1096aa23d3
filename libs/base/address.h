// The text of an IP address with its port: "192.168.1.20:47230", "[fe80::1]:47230".
#pragma once
#include <boost/asio/ip/address.hpp>
#include <cstdint>
#include <optional>
#include <string_view>

namespace qz {

struct AddressPort {
    boost::asio::ip::address address;
    std::uint16_t port;
};
std::optional<AddressPort> parse_address(std::string_view text);

}  // namespace qz
