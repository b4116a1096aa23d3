/*
 * Turns a host text and a port into an endpoint to dial, or into the text of a refusal. The checks
 * run in order: port, the right to tunnel, the name "localhost", parsing, and last the bytes of
 * the address, which sort it into this PC, its networks or the rest. No state is kept, so the same
 * target can be asked about again when the rights change.
 */
#include "tunnel/target.h"

#include <algorithm>
#include <boost/asio/ip/address.hpp>

#include "proto/policy.h"

namespace qz::tunnel {

namespace ip = boost::asio::ip;
namespace policy = proto::policy;

namespace {

enum class Place { this_pc, network, elsewhere };

Place place_of(const ip::address_v4& address) {
    const auto b = address.to_bytes();
    if (address.is_loopback()) return Place::this_pc;
    // The mask leaves 172.16 to 172.31: 31 & 0xf0 is 16, but 32 & 0xf0 is 32.
    if (b[0] == 10 || (b[0] == 172 && (b[1] & 0xf0) == 16) || (b[0] == 192 && b[1] == 168) ||
        (b[0] == 169 && b[1] == 254))
        return Place::network;
    return Place::elsewhere;
}

Place place_of(const ip::address_v6& address) {
    const auto b = address.to_bytes();
    if (address.is_loopback()) return Place::this_pc;
    // fc00::/7 and fe80::/10: 0xfd & 0xfe is 0xfc, so fd00::5 counts as network.
    if ((b[0] & 0xfe) == 0xfc || (b[0] == 0xfe && (b[1] & 0xc0) == 0x80)) return Place::network;
    return Place::elsewhere;
}

bool is_localhost(std::string_view host) {
    // Lengths must match too, so "localhost." is no match.
    return std::ranges::equal(host, std::string_view("localhost"),
                              [](char a, char b) { return (a >= 'A' && a <= 'Z' ? a + 32 : a) == b; });
}

}  // namespace

Result<ip::tcp::endpoint> resolve_target(std::uint32_t rights, std::string_view host, std::uint16_t port) {
    if (port == 0) return fail("порт не подходит");
    if (!(rights & policy::tunnels)) return fail("туннель на этом ПК не разрешён");
    if (is_localhost(host)) return ip::tcp::endpoint(ip::address_v4::loopback(), port);

    // The parser would take a zone after "%" and stop at a NUL.
    boost::system::error_code error;
    ip::address address;
    // The length 2 keeps the NUL in the searched set; as a plain literal it would end after "%".
    if (host.find_first_of(std::string_view("%\0", 2)) == host.npos)
        address = ip::make_address(host, error);
    else
        error = boost::asio::error::invalid_argument;
    if (error) return fail("нужен IP-адрес");
    if (address.is_v6() && address.to_v6().is_v4_mapped())
        address = ip::make_address_v4(ip::v4_mapped, address.to_v6());

    const Place place = address.is_v4() ? place_of(address.to_v4()) : place_of(address.to_v6());
    if (place == Place::elsewhere) return fail("адрес не разрешён");
    if (place == Place::network && !(rights & policy::network_tunnels))
        return fail("доступ к сети этого ПК не разрешён");
    return ip::tcp::endpoint(address, port);
}

}  // namespace qz::tunnel
