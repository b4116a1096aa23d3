// A forwarder of datagrams between two ends that loses, doubles and reorders them, and can change its port.
#pragma once
#include <boost/asio/ip/udp.hpp>
#include <memory>
#include <optional>
#include <random>

#include "base/bytes.h"
#include "base/loop.h"

namespace qz::test {

// Shares of all datagrams; a late one comes after the next.
struct RoadFaults {
    double lost = 0, doubled = 0, late = 0;
};

class RoughRoad {
public:
    using Endpoint = asio::ip::udp::endpoint;
    using Socket = asio::ip::udp::socket;

    explicit RoughRoad(Loop& loop, RoadFaults faults = {}) : loop_(loop), faults_(faults), ends_{End(loop), End(loop)} {
        for (int i : {0, 1}) listen(i);
    }

    // Both ends send here; what arrives at one address leaves from the other.
    Endpoint address(int end) const { return ends_[end].socket.local_endpoint(); }
    // Where the datagrams for this end go; by default to where its last one came from.
    void set_target(int end, const Endpoint& target) { ends_[end].target = target; }
    void set_faults(RoadFaults faults) { faults_ = faults; }
    // From now on this end hears the other one from a new port.
    void change_port(int end) {
        ends_[end].socket = local_socket(loop_);
        listen(end);
    }

    static Socket local_socket(Loop& loop) { return Socket(loop, Endpoint(asio::ip::address_v4::loopback(), 0)); }

private:
    struct End {
        explicit End(Loop& loop) : socket(local_socket(loop)) {}
        Socket socket;
        std::optional<Endpoint> target;
        Endpoint from;
        Bytes buffer = Bytes(2048);
        Bytes held;
    };

    void listen(int i) {
        auto& end = ends_[i];
        const auto received = [this, here = std::weak_ptr(here_), i](auto error, std::size_t size) {
            if (error || here.expired()) return;
            auto& end = ends_[i];
            if (!end.target) end.target = end.from;
            pass(ends_[1 - i], Bytes(end.buffer.begin(), end.buffer.begin() + std::ptrdiff_t(size)));
            listen(i);
        };
        end.socket.async_receive_from(asio::buffer(end.buffer), end.from, received);
    }
    void pass(End& to, const Bytes& datagram) {
        if (!to.target || chance(faults_.lost)) return;
        if (to.held.empty() && chance(faults_.late)) {
            to.held = datagram;
            return;
        }
        boost::system::error_code ignored;
        for (int copies = chance(faults_.doubled) ? 2 : 1; copies; --copies)
            to.socket.send_to(asio::buffer(datagram), *to.target, 0, ignored);
        if (!to.held.empty()) to.socket.send_to(asio::buffer(std::exchange(to.held, {})), *to.target, 0, ignored);
    }
    bool chance(double share) { return std::uniform_real_distribution<>(0, 1)(random_) < share; }

    Loop& loop_;
    RoadFaults faults_;
    std::mt19937 random_{1};
    std::array<End, 2> ends_;
    std::shared_ptr<bool> here_ = std::make_shared<bool>();  // what has arrived is handled after this has gone
};

}  // namespace qz::test
