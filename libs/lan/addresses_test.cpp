#include "lan/addresses.h"

#include <gmock/gmock.h>

#include "lan/allow.h"
#include "lan/target.h"
#include "lan/wake.h"
#include "support/run.h"

using namespace qz;
using namespace qz::lan;
using testing::ElementsAre;

namespace {

Address ip(const char* text) { return asio::ip::make_address(text); }

TEST(LanAllow, ReadsSubnets) {
    using lan_allow::Cidr;
    for (const auto good : {"192.168.1.0/24", " 10.0.0.1 ", "0.0.0.0/0", "fd00::/8", "::1/128", "::ffff:10.0.0.0/8"})
        EXPECT_TRUE(Cidr::parse(good)) << good;
    for (const auto bad : {"", "192.168.1.5/24", "1.2.3.4/0", "1.2.3.4/33", "1.2.3.4/+8", "1.2.3.4/", "1.2.3", "pc",
                           "fd00::1/8", "::/129", "1.2.3.4/0032"})
        EXPECT_FALSE(Cidr::parse(bad)) << bad;
    // Kept as what it is: with the longer prefix the list could not be read again.
    EXPECT_EQ(Cidr::parse("::ffff:10.0.0.5"), Cidr::parse("10.0.0.5/32"));
    EXPECT_EQ(Cidr::parse("::ffff:10.1.0.0/112"), Cidr::parse("10.1.0.0/16"));
    EXPECT_FALSE(Cidr::parse("::ffff:10.1.0.0/64"));

    const auto list = lan_allow::parse_lines({"192.168.1.0/24", "", "# office", "192.168.1.0/24", "fd00::/8"});
    ASSERT_TRUE(list);
    EXPECT_EQ(list->size(), 2u);
    EXPECT_TRUE(allows(*list, ip("192.168.1.77")));
    EXPECT_TRUE(allows(*list, ip("::ffff:192.168.1.77")));
    EXPECT_TRUE(allows(*list, ip("fd12::1")));
    EXPECT_FALSE(allows(*list, ip("192.168.2.77")));
    EXPECT_FALSE(allows(*list, ip("fe80::1")));
    EXPECT_TRUE(lan_allow::allows({}, ip("192.168.2.77")));

    EXPECT_EQ(lan_allow::parse_lines({" 192.168.1.7/24 "}).error().text, "192.168.1.7/24");
    std::vector<std::string> many;
    for (int i = 0; i < 65; ++i) many.push_back("10.0.0." + std::to_string(i));
    EXPECT_EQ(lan_allow::parse_lines(many).error().text, "записей больше 64");
}

TEST(LanAddresses, KnowWhatIsPrivate) {
    for (const auto address : {"10.1.2.3", "172.31.0.1", "192.168.0.9", "127.0.0.1", "169.254.1.1", "fd00::1", "::1",
                               "fe80::1", "::ffff:10.0.0.1"})
        EXPECT_TRUE(private_ip(ip(address))) << address;
    for (const auto address : {"11.0.0.1", "172.32.0.1", "8.8.8.8", "2001:db8::1", "::ffff:8.8.8.8"})
        EXPECT_FALSE(private_ip(ip(address))) << address;
}

TEST(LanAddresses, PreferRealAdapters) {
    using platform::Adapter;
    constexpr ByteArray<6> mac{2};
    const Adapter vpn{"Office VPN", {"10.9.0.2"}, {}, mac}, tunnel{"office", {"10.8.0.2"}, {}, {}},
        containers{"br-1f2e3d4c5b6a", {"172.18.0.1"}, {}, mac}, machines{"virbr0", {"192.168.122.1"}, {}, mac},
        card{"enp3s0", {"192.168.1.4", "169.254.3.3"}, {}, mac}, tape{"tape drive", {"10.0.0.8"}, {}, mac},
        loopback{"lo", {"127.0.0.1"}, {}, {}};
    EXPECT_THAT(local_addrs({vpn, tunnel, containers, machines, card, card, tape}),
                ElementsAre("192.168.1.4", "10.0.0.8"));
    EXPECT_THAT(local_addrs({loopback, vpn}), ElementsAre("10.9.0.2"));
    EXPECT_THAT(local_addrs({loopback}), ElementsAre());
}

TEST(Wake, NamesTheCardByWhichOthersReachThisPc) {
    using platform::Adapter;
    const auto mac = [](std::uint8_t last) { return ByteArray<6>{2, 0, 0, 0, 0, last}; };
    const Adapter containers{"docker0", {"172.17.0.1"}, {}, mac(1)}, second{"enp4s0", {"10.0.0.4"}, {}, mac(2)},
        card{"enp3s0", {"192.168.1.4"}, {}, mac(3)}, vpn{"office", {"10.8.0.2"}, {}, {}};
    const std::vector all{containers, second, card, vpn};
    EXPECT_EQ(wake::card_of(all, ip("192.168.1.4")), mac(3));
    EXPECT_EQ(wake::card_of(all, ip("10.8.0.2")), mac(2));
    EXPECT_EQ(wake::card_of({containers}, {}), mac(1));
}

TEST(LanTarget, IsAnAddressOrAName) {
    EXPECT_TRUE(is_lan_target(" office-pc "));
    EXPECT_TRUE(is_lan_target("10.0.0.1"));
    EXPECT_FALSE(is_lan_target(" 123 456 789 "));
    EXPECT_FALSE(is_lan_target("123-456-789"));
    EXPECT_TRUE(is_lan_target("123-456"));
    EXPECT_FALSE(is_lan_target(" "));

    Loop loop;
    const auto resolve = [&](std::string text) -> std::string {
        const auto found = test::drive(loop, resolve_target(std::move(text)));
        return found ? link::to_text(*found) : found.error().text;
    };
    EXPECT_EQ(resolve(" 192.168.1.20 "), "192.168.1.20:47230");
    EXPECT_EQ(resolve("192.168.1.20:5000"), "192.168.1.20:5000");
    EXPECT_EQ(resolve("::ffff:10.0.0.1"), "10.0.0.1:47230");
    for (const std::string other : {"fd00::1", "[fd00::1]:9"})
        EXPECT_EQ(resolve(other), other + " — адрес IPv6. Напрямую подключаются по адресу IPv4");
    EXPECT_EQ(resolve("localhost"), "127.0.0.1:47230");
    EXPECT_EQ(resolve("localhost:5000"), "127.0.0.1:5000");
    for (const std::string bad : {"", "192.168.1.20:0", "[fd00::1]", "123 456 789", "pc", "-office", "office.", "a..b",
                                  "office pc", "localhost:", "localhost:0", "localhost:x", "of/ice"})
        EXPECT_EQ(resolve(bad), "адрес " + bad + " не разобран");
}

}  // namespace
