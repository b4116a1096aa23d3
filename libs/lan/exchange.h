// Asking by datagrams: send, wait a little for the answer, send again.
#pragma once
#include <expected>

#include "lan/addresses.h"

namespace qz::lan {

struct Datagram {
    Endpoint from;
    Bytes data;
};

// The next datagram, cut to `max_size`; asio::error::timed_out once `until` has come, else why the socket failed.
Task<std::expected<Datagram, boost::system::error_code>> receive_until(UdpSocket& socket, Instant until,
                                                                       std::size_t max_size = 1500);

}  // namespace qz::lan
