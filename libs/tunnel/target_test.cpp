/*
 * Runs a table of hosts through resolve_target under three sets of rights and compares the
 * endpoint or the refusal as text. The hosts cover both loopbacks, the private ranges with
 * neighbours just outside them, IPv4 mapped into IPv6, and spellings that must not parse. A last
 * check covers port 0.
 */
#include "tunnel/target.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace qz;

namespace {

TEST(TunnelTarget, OnlyThisPcAndPrivateNetworksAreReached) {
    const std::string no_ip = "нужен IP-адрес", never = "адрес не разрешён",
                      no_network = "доступ к сети этого ПК не разрешён";
    struct Case {
        // A view with its own length can carry a NUL: the case with 11 counts 9 characters of
        // address, the NUL and the "x".
        std::string_view host;
        std::string with_pc, with_networks;  // an address, or the refusal
    } cases[] = {
        {"LocalHost", "127.0.0.1:22", "127.0.0.1:22"},
        {"localhost.", no_ip, no_ip},
        {"127.0.0.2", "127.0.0.2:22", "127.0.0.2:22"},
        {"::1", "[::1]:22", "[::1]:22"},
        {"::ffff:127.0.0.1", "127.0.0.1:22", "127.0.0.1:22"},
        {"10.1.2.3", no_network, "10.1.2.3:22"},
        {"172.31.255.255", no_network, "172.31.255.255:22"},
        {"::ffff:192.168.1.10", no_network, "192.168.1.10:22"},
        {"169.254.7.7", no_network, "169.254.7.7:22"},
        {"fd00::5", no_network, "[fd00::5]:22"},
        {"fe80::1", no_network, "[fe80::1]:22"},
        {"172.15.0.1", never, never},
        {"172.32.0.1", never, never},
        {"169.255.0.1", never, never},
        {"8.8.8.8", never, never},
        {"::ffff:8.8.8.8", never, never},
        {"::127.0.0.1", never, never},
        {"0.0.0.0", never, never},
        {"255.255.255.255", never, never},
        {"224.0.0.1", never, never},
        {"::", never, never},
        {"ff02::1", never, never},
        {"2001:db8::1", never, never},
        {"010.0.0.1", no_ip, no_ip},
        {"127.1", no_ip, no_ip},
        {"[::1]", no_ip, no_ip},
        {"fe80::1%lo", no_ip, no_ip},
        {std::string_view("127.0.0.1\0x", 11), no_ip, no_ip},
        {"", no_ip, no_ip},
        {"example.com", no_ip, no_ip},
    };
    // Brings both results to one string, so a column can hold either; the stream puts an IPv6
    // address in brackets before the port.
    auto outcome = [](std::uint32_t rights, std::string_view host) {
        auto target = tunnel::resolve_target(rights, host, 22);
        return target ? (std::ostringstream() << *target).str() : target.error().text;
    };
    for (const auto& c : cases) {
        EXPECT_EQ(outcome(0x80, c.host), c.with_pc) << c.host;
        // 0x180 is 0x80 and 0x100 together: the network right only adds to the right to tunnel.
        EXPECT_EQ(outcome(0x180, c.host), c.with_networks) << c.host;
        // Without 0x80 each host gets the same refusal, even one that is no IP address, as the
        // rights are checked before the host is parsed.
        EXPECT_EQ(outcome(0x100, c.host), "туннель на этом ПК не разрешён") << c.host;
    }
    // Rights are 0 as well, so this text also shows that the port is checked first.
    EXPECT_EQ(tunnel::resolve_target(0, "localhost", 0).error().text, "порт не подходит");
}

}  // namespace
