#include "link/datagram_socket.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include "support/run.h"

using namespace qz;
using namespace qz::link;
using When = DatagramSocket::When;

namespace {

struct DatagramSocketTest : testing::TestWithParam<std::string> {
    struct End {
        UdpSocket plain;
        Endpoint address = plain.local_endpoint();
        std::shared_ptr<DatagramSocket> socket = {};
        std::vector<Bytes> came = {};
    };
    End open(bool singly = false) {
        End end{UdpSocket(loop, Endpoint(asio::ip::make_address(GetParam()), 0))};
        const int on = singly;  // the system puts rows together only with checksums
        setsockopt(end.plain.native_handle(), SOL_SOCKET, SO_NO_CHECK, &on, sizeof on);
        end.socket = DatagramSocket::make(std::move(end.plain), [] {});
        return end;
    }
    bool all_come(End& to, std::size_t count) {
        return test::run_until(loop, [&] {
            Bytes datagram;
            for (Endpoint from; to.socket->receive(datagram, from);) {
                EXPECT_EQ(from, sender.address);
                to.came.push_back(datagram);
            }
            return to.came.size() >= count;
        });
    }

    Loop loop;
    End sender = open(), first = open(), second = open();
};

TEST_P(DatagramSocketTest, KeepsDatagramsApartThatGoTogether) {
    for (const bool singly : {false, true}) {
        sender = open(singly);
        first.came.clear();
        second.came.clear();
        std::vector<Bytes> sent;
        for (const std::size_t size : {800, 800, 60, 800, 1400, 1, 1, 1400, 1400})
            sent.push_back(Bytes(size, std::uint8_t(sent.size())));
        while (sent.size() < 200) sent.push_back(Bytes(1400, std::uint8_t(sent.size())));
        for (const auto& datagram : sent) EXPECT_TRUE(sender.socket->send(first.address, datagram, When::with_others));
        for (const auto& datagram : sent) {
            EXPECT_TRUE(sender.socket->send(second.address, datagram, When::with_others));
            EXPECT_TRUE(sender.socket->send(first.address, datagram));
        }
        EXPECT_TRUE(all_come(first, 2 * sent.size()) && all_come(second, sent.size()));
        EXPECT_TRUE(second.came == sent);
        EXPECT_TRUE(std::ranges::equal(std::span(first.came).first(sent.size()), sent));
        EXPECT_TRUE(std::ranges::equal(std::span(first.came).last(sent.size()), sent));
    }
}

TEST_P(DatagramSocketTest, SaysItsLastWordsWhenItCloses) {
    sender.socket->send(first.address, as_bytes("one"), When::with_others);
    sender.socket->send(first.address, as_bytes("two"), When::with_others);
    sender.socket.reset();
    EXPECT_TRUE(all_come(first, 2));
}

INSTANTIATE_TEST_SUITE_P(Addresses, DatagramSocketTest, testing::Values("127.0.0.1", "::1"));

}  // namespace
