#include "lan/sockets.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstring>

namespace qz::lan {

static Result<UdpSocket> bound_to(const asio::any_io_executor& executor, const Endpoint& own) {
    boost::system::error_code error;
    UdpSocket socket(executor);
    socket.open(asio::ip::udp::v4(), error);
    if (!error) socket.bind(own, error);
    if (!error) socket.non_blocking(true, error);
    if (error) return fail(error.message());
    return socket;
}

Result<UdpSocket> certain_port(const asio::any_io_executor& executor, std::uint16_t port) {
    return bound_to(executor, {asio::ip::udp::v4(), port});
}

Result<UdpSocket> any_port(const asio::any_io_executor& executor) { return certain_port(executor, 0); }

Result<UdpSocket> any_port(const asio::any_io_executor& executor, const Address& own, const Endpoint& peer) {
    // One that is bound to an address can't follow this PC to another.
    const bool usual = own.is_unspecified() || address_towards(peer.address()) == own;
    return bound_to(executor, {usual ? asio::ip::address_v4::any() : own, 0});
}

namespace {

// A datagram as the system's calls take it, with room for the note of our address.
struct Message {
    Message(const void* data, std::size_t size, Endpoint& peer) : part{const_cast<void*>(data), size} {
        header.msg_name = peer.data();
        header.msg_namelen = socklen_t(peer.capacity());
        header.msg_iov = &part;
        header.msg_iovlen = 1;
        header.msg_control = note;
        header.msg_controllen = sizeof note;
    }
    iovec part;
    alignas(cmsghdr) char note[CMSG_SPACE(sizeof(in_pktinfo))] = {};
    msghdr header{};
};

}  // namespace

bool tell_own_address(UdpSocket& socket) {
    const int on = 1;
    return setsockopt(socket.native_handle(), IPPROTO_IP, IP_PKTINFO, &on, sizeof on) == 0;
}

void leave_room_for_answers(UdpSocket& socket) {
    const int bytes = 16 << 20;  // more than the listener answers in that time
    setsockopt(socket.native_handle(), SOL_SOCKET, SO_SNDBUFFORCE, &bytes, sizeof bytes);
}

std::optional<Arrival> receive_at(UdpSocket& socket, std::span<std::uint8_t> buffer) {
    Arrival arrival{.from = {}, .own = asio::ip::address_v4::any(), .size = 0};
    Message message(buffer.data(), buffer.size(), arrival.from);
    const auto size = recvmsg(socket.native_handle(), &message.header, 0);
    if (size < 0) return std::nullopt;
    arrival.size = std::size_t(size);
    arrival.from.resize(message.header.msg_namelen);
    const auto* note = CMSG_FIRSTHDR(&message.header);
    if (note && note->cmsg_level == IPPROTO_IP && note->cmsg_type == IP_PKTINFO) {
        in_pktinfo info;
        std::memcpy(&info, CMSG_DATA(note), sizeof info);
        arrival.own = asio::ip::address_v4(ntohl(info.ipi_spec_dst.s_addr));
    }
    return arrival;
}

void send_from(UdpSocket& socket, const Address& own, const Endpoint& to, ByteView datagram) {
    auto peer = to;
    Message message(datagram.data(), datagram.size(), peer);
    message.header.msg_namelen = socklen_t(peer.size());
    auto* note = CMSG_FIRSTHDR(&message.header);
    note->cmsg_level = IPPROTO_IP;
    note->cmsg_type = IP_PKTINFO;
    note->cmsg_len = CMSG_LEN(sizeof(in_pktinfo));
    in_pktinfo info{};
    if (own.is_v4()) info.ipi_spec_dst.s_addr = htonl(own.to_v4().to_uint());
    std::memcpy(CMSG_DATA(note), &info, sizeof info);
    sendmsg(socket.native_handle(), &message.header, 0);
}

}  // namespace qz::lan
