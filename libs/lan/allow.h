// The list of subnets whose PCs may reach this one in LAN mode. An empty list allows every private address.
#pragma once
#include <boost/asio/ip/address.hpp>
#include <optional>
#include <string_view>
#include <vector>

#include "base/loop.h"
#include "base/result.h"

namespace qz::lan_allow {

using Address = asio::ip::address;

struct Cidr {
    Address address;
    int prefix;

    // "192.168.1.0/24", or one address. Nothing when it isn't one, or has bits set beyond the prefix.
    static std::optional<Cidr> parse(std::string_view text);
    bool contains(const Address& source) const;
    bool operator==(const Cidr&) const = default;
};

// One entry a line; empty lines and those that begin with "#" are skipped. Fails with the line that is none.
Result<std::vector<Cidr>> parse_lines(const std::vector<std::string>& lines);

bool allows(const std::vector<Cidr>& list, const Address& source);

// An IPv4 address in its IPv6 form becomes the plain one.
Address plain(const Address& address);

}  // namespace qz::lan_allow
