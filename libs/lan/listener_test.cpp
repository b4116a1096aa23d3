#include "lan/listener.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <boost/asio/steady_timer.hpp>

#include "diag/tasks.h"
#include "lan/discovery.h"
#include "lan/exchange.h"
#include "lan/settings.h"
#include "lan/sockets.h"
#include "lan/trust.h"
#include "lan/wake.h"
#include "support/network.h"
#include "support/run.h"
#include "support/scratch.h"

using namespace qz;
using namespace qz::lan;
using test::drive;

namespace {

struct Listening : testing::Test {
    test::ScratchDir folder;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", folder.path()};
    Loop loop;
    Pool pool{1};
    ListenerRules rules{.allowed = {}, .number = " 123456789 ", .visible = true, .direct = true};
    LanEvents events{loop};
    LanListener listener = *LanListener::start(loop, 0, "Office\tPC", rules, events, pool, [] {
        return proto::DiagnosticsCard{.cpu_percent = 7, .processes = {"secret"}};
    });
    const Endpoint address{asio::ip::address_v4::loopback(), listener.address().port()};
    UdpSocket socket = *any_port(loop.get_executor());

    void send(const LanMsg& message) { socket.send_to(asio::buffer(encode(message)), address); }
    // Lets the listener handle all that has come.
    void settle() {
        while (loop.restart(), loop.poll()) {
        }
    }
    std::optional<LanMsg> answer() {
        settle();
        Bytes datagram(1500);
        boost::system::error_code none;
        datagram.resize(socket.receive(asio::buffer(datagram), 0, none));
        return decode(datagram);
    }
    std::size_t posted() {
        settle();
        std::size_t count = 0;
        while (drive(loop, within(0s, events.next()))) ++count;
        return count;
    }
};

TEST_F(Listening, AnswersDiscoveryWhileItIsVisible) {
    send(DiscoverV2{});
    const auto reply = answer();
    ASSERT_TRUE(reply && std::holds_alternative<DiscoverReplyV2>(*reply));
    EXPECT_EQ(std::get<DiscoverReplyV2>(*reply).name, "OfficePC");
    EXPECT_EQ(std::get<DiscoverReplyV2>(*reply).number, "123456789");
    rules.visible = false;
    send(DiscoverV2{});
    EXPECT_FALSE(answer());
    rules.visible = true;
    rules.allowed = {*lan_allow::Cidr::parse("10.0.0.0/8")};
    send(Discover{});
    EXPECT_FALSE(answer());
}

TEST_F(Listening, PassesWellFormedRequestsOnAndNotTooMany) {
    send(CommitRequest{"lan-12345", {}, {}, "Some\none"});
    send(CommitRequest{"lan 12345", {}, {}, "Someone"});
    send(Pending{"lan-12345"});
    const auto event = drive(loop, events.next());
    ASSERT_TRUE(event && std::holds_alternative<From<CommitRequest>>(*event));
    EXPECT_EQ(std::get<From<CommitRequest>>(*event).message.name, "Someone");
    EXPECT_EQ(std::get<From<CommitRequest>>(*event).from.port(), socket.local_endpoint().port());
    rules.direct = false;
    send(CommitRequest{"lan-12345", {}, {}, ""});
    for (int i = 0; i < 20; ++i) send(Reveal{"lan-12345", {}});
    EXPECT_EQ(posted(), 8u);
    for (int i = 0; i < 4; ++i) {
        send(Discover{});
        EXPECT_TRUE(answer());
    }
    send(Discover{});
    EXPECT_FALSE(answer()) << "that address has asked enough";
    advance_clock(1s);
    send(Discover{});
    EXPECT_TRUE(answer());
}

// Forged addresses cost a sender nothing.
TEST_F(Listening, AFloodOfDatagramsDrownsNobodysRequest) {
    const LanMsg floods[] = {Discover{}, Reveal{"lan-12345", {}}, CheckCode{"lan-12345", 1},
                             CommitRequest{"lan-12345", {}, {}, ""}};
    rules.known = {asio::ip::make_address("127.0.0.1")};
    for (const auto& flood : floods) {
        const bool costs_work = std::holds_alternative<CommitRequest>(flood);
        advance_clock(1s);
        for (std::uint32_t i = 0; i < (costs_work ? 1500 : 960); ++i) {
            UdpSocket stranger(loop, {asio::ip::address_v4(0x7f010000 + i / 4), 0});
            stranger.send_to(asio::buffer(encode(flood)), address);
            if (i % 32 == 0) posted();
        }
        posted();
        send(CommitRequest{"lan-12345", {}, {}, "known"});
        EXPECT_EQ(posted(), 1u) << "of a known address, kind " << flood.index();
        if (costs_work) break;
        UdpSocket new_one(loop, {asio::ip::make_address("127.0.0.9"), 0});
        new_one.send_to(asio::buffer(encode(CommitRequest{"lan-12345", {}, {}, "new"})), address);
        EXPECT_EQ(posted(), 1u) << "of a new one, kind " << flood.index();
    }
}

TEST_F(Listening, WhoForgesTheAddressOfAKnownDeviceLeavesItsShareAlone) {
    const proto::PublicKey device{7};
    rules.known = {asio::ip::make_address("127.0.0.1")};
    rules.devices = {device_fingerprint(device)};
    rules.expects = [](std::string_view session) { return session.starts_with("lan-known"); };
    std::size_t handled = 0;
    for (int i = 0; i < 1000; ++i) {
        send(CommitRequest{"lan-12345", {}, {}, ""});
        if (i % 32 == 0) handled += posted();
    }
    EXPECT_EQ(handled + posted(), 400u);
    for (int i = 0; i < 20; ++i) send(Reveal{"lan-known-too", {}});
    EXPECT_EQ(posted(), 8u) << "he can name only sessions of his own";
    send(CommitRequest{"lan-known", device, {}, ""});
    send(Reveal{"lan-known", {}});
    EXPECT_EQ(posted(), 2u);
}

TEST_F(Listening, TellsHowThePcIsDoing) {
    const auto card = drive(loop, info(link::to_text(address)));
    ASSERT_TRUE(card);
    EXPECT_EQ(card->cpu_percent, 7);
    EXPECT_TRUE(card->processes.empty());
    rules.visible = false;
    EXPECT_FALSE(drive(loop, info(link::to_text(address))));
}

TEST(LanNetwork, ItsPcsFindAndWakeEachOther) {
    const auto network = test::cabled_networks();
    if (!network) GTEST_SKIP() << "this system allows no networks of one's own";
    const test::ScratchVariable port("QZ_LAN_PORT", std::nullopt);
    const test::ScratchDir folder;
    const test::ScratchVariable root("QZ_PLATFORM_ROOT", folder.path());
    Loop loop;
    Pool pool{1};
    const auto& [host, viewer] = *network;
    const ListenerRules rules{.allowed = {}, .number = "123456789", .visible = true, .direct = true};
    const auto listen = [&] {
        return LanListener::start(loop, default_port, "Office", rules, LanEvents(loop), pool, {});
    };
    // A PC may get its network after its service.
    const auto plug = [](const char* state) { return std::system(fmt::format("ip link set cable {}", state).c_str()); };
    host.run([&] { return plug("down"); });
    const auto listener = host.run(listen);
    ASSERT_TRUE(listener);
    host.run([&] { return plug("up"); });

    // Ten times as fast as the real clock.
    const auto hurry = [&]() -> Task<> {
        for (asio::steady_timer timer(loop);;) {
            timer.expires_after(5ms);
            co_await timer.async_wait(asio::use_awaitable);
            advance_clock(45ms);
            wake_timers(loop);
        }
    };
    spawn(loop, "clock", hurry());
    // It answers from each of its addresses. A neighbour who names its card must not take its place in the list.
    host.run([&] { return std::system("ip addr add 10.78.0.1/24 broadcast + dev cable"); });
    viewer.run([&] { return std::system("ip addr add 10.78.0.2/24 broadcast + dev cable"); });
    // Whoever forges addresses that nobody has must not keep it from answering others.
    for (std::uint32_t i = 0; i < 4000; ++i)
        listener->send({asio::ip::address_v4(0x0a4d0064 + i % 100), 9}, Bytes(100), asio::ip::address_v4::any());
    const auto found = viewer.run([&] { return drive(loop, discover(std::nullopt)); });
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].name, "Office");
    EXPECT_EQ(found[0].address, "10.77.0.1:47230");
    EXPECT_EQ(found[0].number, "123456789");
    EXPECT_THAT(found[0].mac, testing::AllOf(testing::SizeIs(17), testing::Ne("00:00:00:00:00:00")));
    EXPECT_EQ(found[1].address, "10.78.0.1:47230");

    // Neither PC has a way out of this network.
    auto sleeping = host.run([&] { return UdpSocket(loop, {asio::ip::udp::v4(), 9}); });
    EXPECT_TRUE(viewer.run([&] { return wake::send_magic(loop, {2, 3, 4, 5, 6, 7}); }));
    const auto packet = drive(loop, receive_until(sleeping, Clock::now() + 5s));
    ASSERT_TRUE(packet);
    EXPECT_EQ(packet->data, wake::magic_packet({2, 3, 4, 5, 6, 7}));

    const test::Network alone;
    const auto own = alone.run([&] {
        EXPECT_EQ(std::system("ip link set lo up"), 0);
        return listen();
    });
    ASSERT_TRUE(own);
    EXPECT_THAT(alone.run([&] { return drive(loop, discover(own->address())); }), testing::IsEmpty()) << "found itself";
}

}  // namespace
