// A UDP socket for the data plane: sending and receiving never wait.
#pragma once
#include <deque>
#include <functional>
#include <memory>

#include "base/bytes.h"
#include "link/endpoint.h"

namespace qz::link {

class DatagramSocket : public std::enable_shared_from_this<DatagramSocket> {
public:
    // `wake` is called on the loop when a datagram has come after receive() found none, and when the socket failed.
    static std::shared_ptr<DatagramSocket> make(UdpSocket socket, std::function<void()> wake);

    // False when there is none.
    bool receive(Bytes& datagram, Endpoint& from);
    // What the system does not take at once is kept, up to 4 MiB, and goes out when it can.
    bool send(const Endpoint& to, ByteView datagram);
    std::size_t room() const;  // bytes that would still be kept
    bool failed() const { return failed_; }

private:
    DatagramSocket(UdpSocket socket, std::function<void()> wake) : socket_(std::move(socket)), wake_(std::move(wake)) {}
    void send_kept();

    struct Kept {
        Endpoint to;
        Bytes datagram;
    };
    UdpSocket socket_;
    std::function<void()> wake_;
    bool watched_ = false, failed_ = false;
    std::deque<Kept> kept_;
    std::size_t kept_size_ = 0;
};

}  // namespace qz::link
