// Lets the desktop programs of this PC in: on the pipe, and in console mode also over loopback TCP.
#pragma once
#include <boost/asio/ip/tcp.hpp>

#include "channel/service/program_link.h"

namespace qz {

class LocalServer {
public:
    // Every program must show `gate`. `host` gets what the programs ask for.
    LocalServer(Loop& loop, const GatePass& gate, HostCommands host);
    LocalServer(const LocalServer&) = delete;
    ~LocalServer();  // ends every connection

    // Serves `name` as soon as no other process does. `taken` is called now and then as long as one does: what an
    // earlier service left behind may hold the name.
    void serve_pipe(std::string name, std::function<void()> taken = {});

    // The address that was really bound.
    Result<asio::ip::tcp::endpoint> serve_tcp(const asio::ip::tcp::endpoint& address);

    struct State;

private:
    std::shared_ptr<State> state_;
};

// A program's file name decides what it may do on the pipe; nothing for programs that have no business there.
std::optional<Role> role_of_program(std::string_view file_name);

}  // namespace qz
