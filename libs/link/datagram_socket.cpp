/*
 * Moves UDP datagrams in rows, so that one system call on Linux can carry many of equal size.
 * Receiving reads a row into a buffer and hands it out piece by piece; when nothing is there, a
 * waiter is set that calls wake_ later. Sending gathers datagrams into rows and puts them out at
 * once or when the loop next finds the socket writable, keeping what the system has no room for.
 * Waiters hold only a weak pointer, so a pending wait does not keep the object alive.
 */
#include "link/datagram_socket.h"

#include <netinet/udp.h>
#include <sys/socket.h>

#include <cstring>

namespace qz::link {
namespace {

// Bounds the bytes waiting to be sent; a datagram beyond it is refused, not queued.
constexpr std::size_t max_kept = 4 << 20;
// 40 × 1400 is 56,000 bytes, which stays below that limit.
constexpr std::size_t most_in_row = 40;  // no path sends more than 1400 bytes, and the system takes 65,507 together

// A key frame arrives in one burst. Only root may go beyond the system's limit.
void widen_buffers(UdpSocket& socket) {
    constexpr int size = 4 << 20;
    for (const auto [force, plain] : {std::pair(SO_RCVBUFFORCE, SO_RCVBUF), std::pair(SO_SNDBUFFORCE, SO_SNDBUF)})
        if (setsockopt(socket.native_handle(), SOL_SOCKET, force, &size, sizeof size) != 0)
            setsockopt(socket.native_handle(), SOL_SOCKET, plain, &size, sizeof size);
}

bool try_later(int error) { return error == EAGAIN || error == EWOULDBLOCK; }

// Gives the error, or 0.
int send_together(UdpSocket& socket, const Endpoint& to, ByteView datagrams, std::size_t each) {
    iovec part{const_cast<std::uint8_t*>(datagrams.data()), datagrams.size()};
    msghdr message{};
    message.msg_name = const_cast<sockaddr*>(to.data());
    message.msg_namelen = socklen_t(to.size());
    message.msg_iov = &part;
    message.msg_iovlen = 1;
    alignas(cmsghdr) char note[CMSG_SPACE(sizeof(std::uint16_t))]{};
    // The note tells the system where to cut: every `each` bytes, with a shorter last piece
    // allowed. A single datagram goes without it.
    if (datagrams.size() > each) {
        message.msg_control = note;
        message.msg_controllen = sizeof note;
        auto& header = *CMSG_FIRSTHDR(&message);
        header = {.cmsg_len = CMSG_LEN(sizeof(std::uint16_t)), .cmsg_level = SOL_UDP, .cmsg_type = UDP_SEGMENT};
        const auto size = std::uint16_t(each);
        std::memcpy(CMSG_DATA(&header), &size, sizeof size);
    }
    return sendmsg(socket.native_handle(), &message, 0) < 0 ? errno : 0;
}

}  // namespace

std::shared_ptr<DatagramSocket> DatagramSocket::make(UdpSocket socket, std::function<void()> wake) {
    widen_buffers(socket);
    boost::system::error_code ignored;
    // read and send call the system directly and rely on EAGAIN; a blocking socket would stall the
    // loop.
    socket.non_blocking(true, ignored);
    const int in_rows = 1;  // a system that can't gives them singly
    setsockopt(socket.native_handle(), SOL_UDP, UDP_GRO, &in_rows, sizeof in_rows);
    return std::shared_ptr<DatagramSocket>(new DatagramSocket(std::move(socket), std::move(wake)));
}

bool DatagramSocket::receive(Bytes& datagram, Endpoint& from) {
    if (received_.empty() && !read()) return false;
    // A row of 3000 bytes with pieces of 1400 comes out as 1400, 1400 and 200. An empty datagram
    // also counts as received.
    const auto next = received_.first(std::min(received_.size(), each_));
    datagram.assign(next.begin(), next.end());
    from = from_;
    received_ = received_.subspan(next.size());
    return true;
}

bool DatagramSocket::read() {
    // A hard error ends reading for good. While a wait is pending there is nothing to read, and a
    // second wait must not be started.
    if (failed_ || watched_) return false;
    iovec place{buffer_.data(), buffer_.size()};
    alignas(cmsghdr) char note[CMSG_SPACE(sizeof(int))];
    msghdr message{};
    message.msg_name = from_.data();
    message.msg_namelen = socklen_t(from_.capacity());
    message.msg_iov = &place;
    message.msg_iovlen = 1;
    message.msg_control = note;
    message.msg_controllen = sizeof note;
    const auto size = recvmsg(socket_.native_handle(), &message, 0);
    if (size >= 0) {
        from_.resize(message.msg_namelen);
        received_ = ByteView(buffer_).first(std::size_t(size));
        // Without a note the whole read is one datagram.
        int each = int(size);
        // The first note is taken for the piece size, so no other option that adds notes may be
        // turned on for this socket.
        if (const auto* header = CMSG_FIRSTHDR(&message)) std::memcpy(&each, CMSG_DATA(header), sizeof each);
        each_ = std::size_t(each);
        return true;
    }
    if (!try_later(errno)) {
        failed_ = true;
        return false;
    }
    watched_ = true;
    socket_.async_wait(UdpSocket::wait_read, [weak = weak_from_this()](auto) {
        const auto self = weak.lock();
        if (!self) return;
        // Cleared before wake_, which may call receive again right away.
        self->watched_ = false;
        self->wake_();
    });
    return false;
}

bool DatagramSocket::Row::takes(const Endpoint& other, std::size_t size) const {
    // Only the last piece may be shorter: after 1400, 1400 and 600 the row is closed, as 3400 is
    // no multiple of 1400. The size tests come before the remainder, so a row with `each` of 0
    // never divides.
    return other == to && size && size <= each && datagrams.size() % each == 0 && datagrams.size() < most_in_row * each;
}

bool DatagramSocket::send(const Endpoint& to, ByteView datagram, When when) {
    if (datagram.size() > room()) return false;
    if (kept_.empty() || !kept_.back().takes(to, datagram.size())) {
        // Earlier rows go out before a new one begins; those that can't stay ahead of it, which
        // keeps the order.
        send_kept();
        kept_.push_back({to, datagram.size()});
    }
    append(kept_.back().datagrams, datagram);
    kept_size_ += datagram.size();
    when == When::now ? send_kept() : send_later();
    return true;
}

// A row gives its bytes back only when all of it is sent.
std::size_t DatagramSocket::room() const { return max_kept - kept_size_; }

void DatagramSocket::send_kept() {
    for (; !kept_.empty(); kept_.pop_front()) {
        // The row stays in front and remembers how far it got, so the next try goes on from there.
        if (!send(kept_.front())) return send_later();
        kept_size_ -= kept_.front().datagrams.size();
    }
}

// False when the system has no room.
bool DatagramSocket::send(Row& row) {
    while (row.sent < row.datagrams.size()) {
        auto rest = ByteView(row.datagrams).subspan(row.sent);
        // After a row was refused as a whole, it goes on one datagram at a time from the same
        // place.
        if (row.singly) rest = rest.first(std::min(rest.size(), row.each));
        const int error = send_together(socket_, row.to, rest, row.each);
        if (try_later(error)) return false;
        if (error && rest.size() > row.each)
            row.singly = true;  // not every network takes them together
        else
            row.sent += rest.size();  // or lost, like others later: the network may be gone for a moment
    }
    return true;
}

// When this turn of the loop is over and the system has room.
void DatagramSocket::send_later() {
    // One pending wait serves all callers.
    if (std::exchange(sends_later_, true)) return;
    socket_.async_wait(UdpSocket::wait_write, [weak = weak_from_this()](auto) {
        const auto self = weak.lock();
        if (!self) return;
        // Cleared first, since send_kept may need to ask for another wait.
        self->sends_later_ = false;
        self->send_kept();
    });
}

}  // namespace qz::link
