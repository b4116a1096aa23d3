// Asking by datagrams: send, wait a little for the answer, send again.
#pragma once
#include <expected>
#include <span>

#include "lan/addresses.h"

namespace qz::lan {

struct Datagram {
    Endpoint from;
    Bytes data;
};

// A socket on any port, or on a certain one.
Result<UdpSocket> any_port(const asio::any_io_executor& executor, std::uint16_t port = 0);
// The same for a session with `peer`, who has asked for `own` of this PC's addresses: he takes answers from nowhere
// else.
Result<UdpSocket> any_port(const asio::any_io_executor& executor, const Address& own, const Endpoint& peer);

// With several network cards a PC has to answer from the address that was asked.
bool tell_own_address(UdpSocket& socket);  // from now on `receive_at` knows it
struct Arrival {
    Endpoint from;
    Address own;
    std::size_t size;
};
std::optional<Arrival> receive_at(UdpSocket& socket, std::span<std::uint8_t> buffer);  // what has come already
void send_from(UdpSocket& socket, const Address& own, const Endpoint& to, ByteView datagram);

// The next datagram, cut to `max_size`; asio::error::timed_out once `until` has come, else why the socket failed.
Task<std::expected<Datagram, boost::system::error_code>> receive_until(UdpSocket& socket, Instant until,
                                                                       std::size_t max_size = 1500);

}  // namespace qz::lan
