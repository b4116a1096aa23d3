#include "lan/addresses.h"

#include <fmt/format.h>

#include <algorithm>

#include "lan/allow.h"

namespace qz::lan {
namespace {

bool usable(std::string_view address) {
    return !address.empty() && !address.starts_with("169.254.") && !address.starts_with("127.") && address != "0.0.0.0";
}

void add(std::vector<std::string>& list, const std::string& address) {
    if (usable(address) && std::ranges::find(list, address) == list.end()) list.push_back(address);
}

}  // namespace

bool private_ip(const Address& address) {
    static const auto networks =
        *lan_allow::parse_lines({"10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "127.0.0.0/8", "169.254.0.0/16",
                                 "fc00::/7", "::1", "fe80::/10"});
    return lan_allow::allows(networks, address);
}

bool virtual_adapter(std::string_view name) {
    std::string lower(name);
    std::ranges::transform(lower, lower.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
    constexpr std::string_view signs[] = {"vethernet", "hyper-v",   "wsl",      "docker",   "virtualbox", "vmware",
                                          "vmnet",     "vpn",       "tap-",     "tap ",     "tunnel",     "wintun",
                                          "wireguard", "tailscale", "zerotier", "loopback", "npcap",      "virtual",
                                          "bluetooth", "miniport",  "pseudo"};
    return std::ranges::any_of(signs, [&](auto sign) { return lower.contains(sign); });
}

std::vector<std::string> local_addrs(const std::vector<platform::Adapter>& adapters) {
    std::vector<std::string> real, all;
    for (const auto& adapter : adapters)
        for (const auto& address : adapter.addresses) {
            if (!virtual_adapter(adapter.name)) add(real, address);
            add(all, address);
        }
    return real.empty() ? all : real;
}

std::string to_text(const Endpoint& endpoint) {
    const auto address = endpoint.address().to_string();
    return endpoint.address().is_v6() ? fmt::format("[{}]:{}", address, endpoint.port())
                                      : fmt::format("{}:{}", address, endpoint.port());
}

}  // namespace qz::lan
