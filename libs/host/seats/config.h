// What one start of the host is told: where its server, its folder and its trust files are, and which programs of
// this PC it lets in.
#pragma once
#include <boost/asio/ip/tcp.hpp>
#include <functional>
#include <optional>
#include <string>

#include "base/loop.h"
#include "platform/places.h"

namespace qz::host {

struct HostCfg {
    // Where the control server is reached; resolved anew at each attempt.
    std::string control;      // "host" or "host:port"
    std::string server_name;  // that its certificate must carry
    platform::Path server_cert, server_sign;

    platform::Path state_dir;
    bool harden_state = false;  // protect the state folder against the other users of the PC
    std::string computer_name;
    std::string device_key_name;  // in the key store

    std::optional<std::string> pipe;                         // name of the local channel's pipe
    std::optional<asio::ip::tcp::endpoint> local_tcp;        // loopback only
    std::function<void(asio::ip::tcp::endpoint)> tcp_ready;  // told once the loopback listener is bound
};

}  // namespace qz::host
