// A UDP socket for the data plane: sending and receiving never wait.
//
// What goes to one address in a row, or comes from one, passes through the system together: with a call for each
// datagram, a fast network would wait for this PC.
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
    ~DatagramSocket() { send_kept(); }

    // False when there is none.
    bool receive(Bytes& datagram, Endpoint& from);
    // What the system does not take at once is kept, up to 4 MiB, and goes out when it can.
    enum class When { now, with_others };  // that follow in this turn of the loop
    bool send(const Endpoint& to, ByteView datagram, When when = When::now);
    std::size_t room() const;  // bytes that would still be kept
    bool failed() const { return failed_; }

private:
    DatagramSocket(UdpSocket socket, std::function<void()> wake) : socket_(std::move(socket)), wake_(std::move(wake)) {}
    bool read();
    void send_kept();
    void send_later();

    // Datagrams of one size; only the last may be shorter.
    struct Row {
        Endpoint to;
        std::size_t each;
        Bytes datagrams = {};
        std::size_t sent = 0;
        bool singly = false;

        bool takes(const Endpoint& other, std::size_t size) const;
    };
    bool send(Row& row);

    UdpSocket socket_;
    std::function<void()> wake_;
    bool watched_ = false, failed_ = false;

    Bytes buffer_ = Bytes(1 << 16);
    ByteView received_;  // the row in it, or what is left of that
    std::size_t each_ = 0;
    Endpoint from_;

    std::deque<Row> kept_;
    std::size_t kept_size_ = 0;
    bool sends_later_ = false;
};

}  // namespace qz::link
