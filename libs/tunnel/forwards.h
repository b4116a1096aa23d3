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
    explicit Forwards(Loop& loop) : loop_(loop) {}
    Forwards(const Forwards&) = delete;
    ~Forwards();

    // `accepted` gets every connection to the port; dropping one closes it. Fails with the text for the user.
    using Accepted = std::function<void(Connection, const Forward&)>;
    Result<> open(Forward forward, Accepted accepted);
    // Tunnels that came through the port go on.
    void close(std::uint16_t local_port);
    // The session goes on under another name.
    void follow(std::string_view session, const std::string& renamed);
    std::vector<Forward> list() const;

private:
    struct Port {
        Forward forward;
        Accepted accepted;
        asio::ip::tcp::acceptor acceptor;
        Timer pause;
    };
    void accept(const std::shared_ptr<Port>& port);

    Loop& loop_;
    std::vector<std::shared_ptr<Port>> ports_;
};

}  // namespace qz::tunnel
