#include "platform/sockets.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <boost/asio/ip/tcp.hpp>

#include "base/loop.h"

using namespace qz;
using asio::ip::tcp;

// Java's programs, among others, reach 127.0.0.1 from a socket for both kinds of addresses.
TEST(UserAt, IsWhoeverConnectedWithinThisPc) {
    Loop loop;
    tcp::acceptor door(loop, {asio::ip::address_v4::loopback(), 0});
    const auto port = door.local_endpoint().port();
    for (const auto* address : {"127.0.0.1", "::ffff:127.0.0.1"}) {
        const tcp::endpoint there(asio::ip::make_address(address), port);
        tcp::socket program(loop, there.protocol());
        program.connect(there);
        const auto connection = door.accept();
        const auto from = connection.remote_endpoint().port();
        EXPECT_EQ(platform::user_at(from, port), getuid()) << address;
        program.close();
        EXPECT_EQ(platform::user_at(from, port), std::nullopt) << address;
    }
}
