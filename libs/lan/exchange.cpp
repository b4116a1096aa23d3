#include "lan/exchange.h"

namespace qz::lan {

using Received = std::expected<Datagram, boost::system::error_code>;

static Task<Received> receive(UdpSocket& socket, std::size_t max_size) {
    Datagram datagram{{}, Bytes(max_size)};
    const auto [error, size] = co_await socket.async_receive_from(asio::buffer(datagram.data), datagram.from, as_value);
    if (error) co_return std::unexpected(error);
    datagram.data.resize(size);
    co_return datagram;
}

Task<Received> receive_until(UdpSocket& socket, Instant until, std::size_t max_size) {
    const auto now = Clock::now();
    if (now < until)
        if (auto received = co_await within(until - now, receive(socket, max_size))) co_return std::move(*received);
    co_return std::unexpected<boost::system::error_code>(asio::error::timed_out);
}

}  // namespace qz::lan
