// Ports of this PC that lead through a session: each connection to 127.0.0.1 there becomes a tunnel.
#pragma once
#include <vector>

#include "tunnel/tunnels.h"

namespace qz::tunnel {

struct Forward {
    std::string host;  // what the peer connects to
    std::uint16_t local_port, remote_port;
    std::string session = {};  // through which it leads
};

class Forwards {
public:
    // `accepted` gets every connection to one of the ports; dropping it closes it.
    Forwards(Loop& loop, std::function<void(Connection, const Forward&)> accepted)
        : loop_(loop), accepted_(std::move(accepted)) {}
    Forwards(const Forwards&) = delete;
    ~Forwards();

    // Fails with the text for the user.
    Result<> open(Forward forward);
    // Tunnels that came through the port go on.
    void close(std::uint16_t local_port);
    // The session goes on under another name.
    void follow(std::string_view session, const std::string& renamed);
    std::vector<Forward> list() const;

private:
    struct Port {
        Forward forward;
        asio::ip::tcp::acceptor acceptor;
        Timer pause;
    };
    void accept(const std::shared_ptr<Port>& port);

    Loop& loop_;
    std::function<void(Connection, const Forward&)> accepted_;
    std::vector<std::shared_ptr<Port>> ports_;
};

}  // namespace qz::tunnel
