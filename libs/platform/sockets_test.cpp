#include "platform/sockets.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <boost/asio/ip/tcp.hpp>

#include "base/loop.h"

using namespace qz;
using asio::ip::tcp;

struct OtherEnd : testing::Test {
    Loop loop;
    tcp::acceptor door{loop, {asio::ip::address_v4::loopback(), 0}};
    const std::uint16_t port = door.local_endpoint().port();

    static std::optional<std::uint32_t> user_of(tcp::socket& connection) {
        return platform::user_at_other_end(connection.native_handle());
    }
};

// Java's programs, among others, reach 127.0.0.1 from a socket for both kinds of addresses.
TEST_F(OtherEnd, IsWhoeverConnectedWithinThisPc) {
    for (const auto* address : {"127.0.0.1", "::ffff:127.0.0.1"}) {
        const tcp::endpoint there(asio::ip::make_address(address), port);
        tcp::socket program(loop, there.protocol());
        program.connect(there);
        auto connection = door.accept();
        EXPECT_EQ(user_of(connection), getuid()) << address;
        program.close();
        EXPECT_EQ(user_of(connection), std::nullopt) << address;
    }
}

// All of 127.0.0.0/8 is this PC, and each address has all ports.
TEST_F(OtherEnd, IsNobodyElseWhoHasTheSamePort) {
    tcp::socket program(loop), other(loop, {asio::ip::make_address("127.0.0.2"), 0});
    program.open(tcp::v4());
    program.bind({asio::ip::address_v4::loopback(), other.local_endpoint().port()});
    program.connect(door.local_endpoint());
    const auto first = door.accept();
    other.connect(door.local_endpoint());
    auto connection = door.accept();
    EXPECT_EQ(user_of(connection), getuid());
    other.close();
    EXPECT_EQ(user_of(connection), std::nullopt);
}
