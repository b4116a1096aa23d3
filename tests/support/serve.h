// A QUIC server on this PC with one of the development certificates.
#pragma once
#include <stdexcept>

#include "link/quic.h"
#include "support/trust.h"

namespace qz::test {

// `name` is "control" or "relay"; port 0 is any.
inline quic::Server serve(Loop& loop, const std::string& name, std::uint16_t port = 0) {
    auto server = quic::Server::listen(loop, {asio::ip::address_v4::loopback(), port}, trust_file(name + ".cert.der"),
                                       as_text(trust_file(name + ".key.pem")));
    if (!server) throw std::runtime_error("port " + std::to_string(port) + ": " + server.error().text);
    return std::move(*server);
}

}  // namespace qz::test
