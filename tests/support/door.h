// Leads a UDP port of this PC to another address, for any number of clients: what is sent to it goes on from there, and
// the answers come back.
#pragma once
#include <boost/asio/ip/udp.hpp>
#include <map>
#include <memory>
#include <thread>
#include <vector>

#include "base/bytes.h"
#include "base/loop.h"
#include "support/network.h"

namespace qz::test {

class Door {
public:
    using Endpoint = asio::ip::udp::endpoint;
    using Socket = asio::ip::udp::socket;

    Door(Loop& loop, const Network& network, const Endpoint& from, const Endpoint& to)
        : loop_(loop), network_(network), to_(to), in_{network.run([&] { return Socket(loop, from); })} {
        pass(in_, [this](const Endpoint& client, ByteView datagram) { to_server(client, datagram); });
    }
    Door(const Door&) = delete;

private:
    struct End {
        Socket socket;
        Endpoint from{};
        Bytes buffer = Bytes(2048);
    };
    void pass(End& end, auto send) {
        end.socket.async_receive_from(asio::buffer(end.buffer), end.from,
                                      [this, &end, send](auto error, std::size_t size) {
                                          if (error == asio::error::operation_aborted) return;
                                          if (!error) send(end.from, ByteView(end.buffer).first(size));
                                          pass(end, send);
                                      });
    }
    void to_server(const Endpoint& client, ByteView datagram) {
        auto& out = clients_[client];
        if (!out) {
            out = std::make_unique<End>(network_.run([&] { return Socket(loop_, Endpoint(to_.protocol(), 0)); }));
            pass(*out, [this, client](const Endpoint&, ByteView answer) { send(in_, client, answer); });
        }
        send(*out, to_, datagram);
    }
    static void send(End& end, const Endpoint& to, ByteView datagram) {
        boost::system::error_code ignored;
        end.socket.send_to(asio::buffer(datagram.data(), datagram.size()), to, 0, ignored);
    }

    Loop& loop_;
    const Network& network_;
    const Endpoint to_;
    End in_;
    std::map<Endpoint, std::unique_ptr<End>> clients_;
};

// The servers of the first network of a line (line.h) can be reached in the second as if they were there.
class Doors {
public:
    Doors(const Network* networks, std::initializer_list<std::uint16_t> ports) {
        const auto here = asio::ip::address_v4::loopback(), there = asio::ip::make_address_v4("10.77.0.1");
        for (const auto port : ports) {
            doors_.push_back(
                std::make_unique<Door>(loop_, networks[0], Door::Endpoint(there, port), Door::Endpoint(here, port)));
            doors_.push_back(
                std::make_unique<Door>(loop_, networks[1], Door::Endpoint(here, port), Door::Endpoint(there, port)));
        }
        thread_ = std::jthread([this] { loop_.run(); });  // without a door it would end at once
    }
    ~Doors() { loop_.stop(); }

private:
    Loop loop_;
    std::vector<std::unique_ptr<Door>> doors_;
    std::jthread thread_;
};

}  // namespace qz::test
