// UDP sockets of this PC. With several network cards it has to answer from the address that was asked.
#pragma once
#include <optional>
#include <span>

#include "lan/addresses.h"

namespace qz::lan {

Result<UdpSocket> certain_port(const asio::any_io_executor& executor, std::uint16_t port);
Result<UdpSocket> any_port(const asio::any_io_executor& executor);
// The same for a session with `peer`, who has asked for `own` of this PC's addresses: he takes answers from nowhere
// else.
Result<UdpSocket> any_port(const asio::any_io_executor& executor, const Address& own, const Endpoint& peer);

bool tell_own_address(UdpSocket& socket);  // from now on `receive_at` knows it
struct Arrival {
    Endpoint from;
    Address own;
    std::size_t size;
};
// Answers to addresses that nobody has wait for seconds: from now on they leave room for those to others.
void leave_room_for_answers(UdpSocket& socket);
std::optional<Arrival> receive_at(UdpSocket& socket, std::span<std::uint8_t> buffer);  // what has come already
void send_from(UdpSocket& socket, const Address& own, const Endpoint& to, ByteView datagram);

}  // namespace qz::lan
