// A control node: devices register, sign in, ask and are told. Several nodes may share one Exchange.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "proto/directory.h"
#include "servers/accounts.h"
#include "servers/sessions.h"
#include "servers/updates.h"

namespace qz::servers {

// What all nodes know together.
struct Exchange {
    explicit Exchange(Loop& loop, std::uint16_t relay_port = 0)
        : relay(loop, relay_port), sessions(loop, devices, relay) {}
    RelayNode relay;
    Devices devices;
    Accounts accounts{devices};
    std::vector<proto::DirectoryNode> nodes;  // the directory; each new node adds itself
    Sessions sessions;
    Updates updates;
};

class ControlNode {
public:
    ControlNode(Loop& loop, Exchange& exchange, std::uint16_t port = 0);
    ~ControlNode() { stop(); }

    quic::Address address() const { return address_; }

    // Silent, it still keeps its connections but answers nothing and tells nothing. What it owes comes afterwards.
    void set_silent(bool silent);
    // Answers every request with this reason; empty: as usual.
    std::string refusal;
    // Requests of this kind get no answer.
    std::function<bool(const Wire&)> ignores;
    // Changes its answers on their way out.
    std::function<void(Wire&)> forge;
    // What it tells on its own overtakes its answers by this time.
    Clock::duration answers_later{};
    // Between the two nobody reaches it; it comes back on the same port.
    void stop();
    void start();

private:
    struct Client;
    Task<> listen();
    Task<> serve(std::shared_ptr<Client> client);
    Task<> answer(std::shared_ptr<Client> client, quic::Stream stream);
    Task<> push(std::shared_ptr<Client> client, Inbox<Wire> pushes);
    Task<> while_silent();
    Wire reply(Client& client, const Wire& request);
    Wire sign_in(Client& client, const proto::wire::Hello& hello);

    Loop& loop_;
    Exchange& exchange_;
    quic::Address address_;
    quic::Server server_;
    bool silent_ = false;
    std::shared_ptr<Signal> speaks_again_;
};

}  // namespace qz::servers
