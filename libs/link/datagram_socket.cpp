#include "link/datagram_socket.h"

#include <sys/socket.h>

namespace qz::link {
namespace {

constexpr std::size_t max_kept = 4 << 20;
constexpr std::size_t max_datagram = 2048;  // no path sends more than 1400 bytes

// A key frame arrives in one burst. Only root may go beyond the system's limit.
void widen_buffers(UdpSocket& socket) {
    constexpr int size = 4 << 20;
    for (const auto [force, plain] : {std::pair(SO_RCVBUFFORCE, SO_RCVBUF), std::pair(SO_SNDBUFFORCE, SO_SNDBUF)})
        if (setsockopt(socket.native_handle(), SOL_SOCKET, force, &size, sizeof size) != 0)
            setsockopt(socket.native_handle(), SOL_SOCKET, plain, &size, sizeof size);
}

bool try_later(const boost::system::error_code& error) {
    return error == asio::error::would_block || error == asio::error::try_again;
}

}  // namespace

std::shared_ptr<DatagramSocket> DatagramSocket::make(UdpSocket socket, std::function<void()> wake) {
    widen_buffers(socket);
    boost::system::error_code ignored;
    socket.non_blocking(true, ignored);
    return std::shared_ptr<DatagramSocket>(new DatagramSocket(std::move(socket), std::move(wake)));
}

bool DatagramSocket::receive(Bytes& datagram, Endpoint& from) {
    if (failed_ || watched_) return false;
    std::uint8_t received[max_datagram];
    boost::system::error_code error;
    const auto size = socket_.receive_from(asio::buffer(received), from, 0, error);
    datagram.assign(received, received + size);
    if (!error) return true;
    if (!try_later(error)) {
        failed_ = true;
        return false;
    }
    watched_ = true;
    socket_.async_wait(UdpSocket::wait_read, [weak = weak_from_this()](auto) {
        const auto self = weak.lock();
        if (!self) return;
        self->watched_ = false;
        self->wake_();
    });
    return false;
}

bool DatagramSocket::send(const Endpoint& to, ByteView datagram) {
    if (kept_.empty()) {
        boost::system::error_code error;
        socket_.send_to(asio::buffer(datagram.data(), datagram.size()), to, 0, error);
        if (!try_later(error)) return true;  // lost, like others later: the network may be gone for a moment
    }
    if (datagram.size() > room()) return false;
    kept_.push_back({to, Bytes(datagram.begin(), datagram.end())});
    kept_size_ += datagram.size();
    if (kept_.size() == 1) send_kept();
    return true;
}

std::size_t DatagramSocket::room() const { return max_kept - kept_size_; }

void DatagramSocket::send_kept() {
    socket_.async_wait(UdpSocket::wait_write, [weak = weak_from_this()](auto) {
        const auto self = weak.lock();
        if (!self) return;
        while (!self->kept_.empty()) {
            const auto& [to, datagram] = self->kept_.front();
            boost::system::error_code error;
            self->socket_.send_to(asio::buffer(datagram), to, 0, error);
            if (try_later(error)) return self->send_kept();
            self->kept_size_ -= datagram.size();
            self->kept_.pop_front();
        }
    });
}

}  // namespace qz::link
