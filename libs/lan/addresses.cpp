#include "lan/addresses.h"

#include <algorithm>

#include "base/text.h"
#include "lan/allow.h"

namespace qz::lan {
namespace {

bool usable(std::string_view address) {
    return !address.empty() && !address.starts_with("169.254.") && !address.starts_with("127.") && address != "0.0.0.0";
}

void add(std::vector<std::string>& list, const std::string& address) {
    if (usable(address) && std::ranges::find(list, address) == list.end()) list.push_back(address);
}

// The address from which the system would reach a typical private network, or the internet.
std::vector<std::string> addresses_by_route() {
    std::vector<std::string> found;
    for (const auto* host : {"192.168.0.1", "192.168.1.1", "10.0.0.1", "172.16.0.1", "8.8.8.8"})
        if (const auto own = address_towards(asio::ip::make_address(host))) add(found, own->to_string());
    return found;
}

}  // namespace

bool private_ip(const Address& address) {
    static const auto networks =
        *lan_allow::parse_lines({"10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "127.0.0.0/8", "169.254.0.0/16",
                                 "fc00::/7", "::1", "fe80::/10"});
    return lan_allow::allows(networks, address);
}

bool virtual_adapter(std::string_view name) {
    const auto lower = lower_case(name);
    constexpr std::string_view signs[] = {
        "br-",       "lxcbr",      "lxdbr",    "podman",   "vboxnet", "virbr",   "veth",      "hyper-v",  "wsl",
        "docker",    "virtualbox", "vmware",   "vmnet",    "vpn",     "tap-",    "tap ",      "tunnel",   "wintun",
        "wireguard", "tailscale",  "zerotier", "loopback", "npcap",   "virtual", "bluetooth", "miniport", "pseudo"};
    return std::ranges::any_of(signs, [&](auto sign) { return lower.contains(sign); });
}

std::vector<std::string> local_addrs(const std::vector<platform::Adapter>& adapters) {
    std::vector<std::string> real, all;
    for (const auto& adapter : adapters)
        for (const auto& address : adapter.addresses) {
            // A tunnel has no hardware address, whatever it is called.
            if (adapter.hardware && !virtual_adapter(adapter.name)) add(real, address);
            add(all, address);
        }
    return real.empty() ? all : real;
}

std::vector<std::string> local_addrs() {
    auto found = local_addrs(platform::adapters().value_or(std::vector<platform::Adapter>()));
    return found.empty() ? addresses_by_route() : found;
}

std::optional<Address> address_towards(const Address& other) {
    Loop loop;
    UdpSocket socket(loop);
    boost::system::error_code error;
    socket.connect({other, 9}, error);  // sends nothing
    const auto own = error ? Endpoint() : socket.local_endpoint(error);
    return error ? std::nullopt : std::optional(own.address());
}

std::vector<Address> broadcast_addresses() {
    std::vector<Address> all{asio::ip::address_v4::broadcast()};
    for (const auto& adapter : platform::adapters().value_or(std::vector<platform::Adapter>()))
        for (const auto& text : adapter.broadcasts) {
            const auto address = asio::ip::make_address(text);
            if (private_ip(address) && std::ranges::find(all, address) == all.end()) all.push_back(address);
        }
    return all;
}

}  // namespace qz::lan
