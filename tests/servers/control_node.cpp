/*
 * Runs a node that takes connections, answers requests and delivers pushes. Each connection gets a
 * `serve` task, and each stream on it an `answer` task that reads one request, passes it through
 * `reply` and writes one message back. A successful `sign_in` adds a `push` task, which sends what
 * others queue for the device. Devices, sessions and accounts live in the Exchange, so a device
 * may register on one node and sign in on another. The public switches act on the way, holding
 * back, refusing or changing answers.
 */
#include "servers/control_node.h"

#include "diag/tasks.h"
#include "link/frames.h"
#include "proto/compact.h"
#include "support/serve.h"
#include "support/sign.h"

namespace qz::servers {

namespace wire = proto::wire;

namespace {

// In seconds: 3 * 24 * 3600 = 259200, three days from the moment of the request, since the
// directory is signed anew for each one.
constexpr std::uint64_t directory_life = 3 * 24 * 3600;

Bytes signed_directory(const std::vector<proto::DirectoryNode>& nodes) {
    const auto now = std::uint64_t(unix_seconds());
    return test::server_signer().pack(proto::pack(proto::DirectoryBody{now, now + directory_life, nodes}));
}

}  // namespace

// One connection. It has a device once it has registered, and speaks for it once it has signed in.
struct ControlNode::Client : std::enable_shared_from_this<Client> {
    explicit Client(quic::Connection connection) : connection(std::move(connection)) {}
    quic::Connection connection;
    Device* device = nullptr;
    std::optional<Inbox<Wire>> pushes;  // while it is signed in
};

ControlNode::ControlNode(Loop& loop, Exchange& exchange, std::uint16_t port)
    : loop_(loop),
      exchange_(exchange),
      address_(asio::ip::address_v4::loopback(), port),
      speaks_again_(std::make_shared<Signal>(loop)) {
    // Comes before the entries below: with port 0 the real port is known only once the server
    // runs, and the directory must name that one.
    start();
    exchange.nodes.push_back(
        {"узел " + std::to_string(exchange.nodes.size() + 1), "localhost", address_.port(), {}, 0});
    auto& updates = exchange.updates.nodes;
    updates.push_back({"update-" + std::to_string(updates.size() + 1), "localhost", address_.port(),
                       test::trust_file("control.cert.der")});
}

void ControlNode::start() {
    server_ = test::serve(loop_, "control", address_.port());
    // Keeps the port that was really taken, so that a start after `stop` asks for the same one.
    address_ = server_.address();
    spawn(loop_, "control node", listen());
}

void ControlNode::stop() { server_ = quic::Server(); }

void ControlNode::set_silent(bool silent) {
    silent_ = silent;
    // Raised on both changes; whoever wakes looks at the flag again and goes back to waiting if
    // the node is still silent.
    speaks_again_->raise();
}

Task<> ControlNode::while_silent() {
    while (silent_) co_await speaks_again_->wait();
}

Task<> ControlNode::listen() {
    while (auto connection = co_await server_.accept())
        spawn(loop_, "control node", serve(std::make_shared<Client>(std::move(*connection))));
}

Task<> ControlNode::serve(std::shared_ptr<Client> client) {
    while (auto stream = co_await client->connection.accept())
        spawn(loop_, "request", answer(client, std::move(*stream)));
    // `pushes` is set only in `sign_in`, together with `device`, so past this line the device is
    // not null.
    if (!client->pushes) co_return;
    // Ends the loop in `push`, which otherwise would wait on and keep the client alive.
    client->pushes->close();
    // Its device may be back on another connection already.
    if (client->device->pushes && client->device->connection == client.get()) client->device->pushes.reset();
}

Task<> ControlNode::answer(std::shared_ptr<Client> client, quic::Stream stream) {
    Bytes body;
    const auto request = co_await link::read_msg_into(stream, body);
    co_await while_silent();
    if (!request) co_return;
    while (ignores && ignores(*request)) co_await pause_for(1s);
    // Checked after the waits, as the connection may have ended during them. A late Hello from it
    // would otherwise take the pushes away from the connection that replaced it.
    if (client->connection.end_reason()) co_return;  // its PC has signed in elsewhere since
    Wire answer = reply(*client, *request);
    if (forge) forge(answer);
    // The request has already taken effect here, so pushes that it caused go out before its own
    // answer.
    if (answers_later > 0s) co_await pause_for(answers_later);
    co_await link::write_msg(stream, answer);
    stream.finish();
}

Task<> ControlNode::push(std::shared_ptr<Client> client, Inbox<Wire> pushes) {
    while (const auto message = co_await pushes.pop()) {
        // Asked after a message has been taken, so that one queued during the silence is held and
        // sent later. One task sends them all, which keeps their order.
        co_await while_silent();
        auto stream = co_await client->connection.open(quic::Kind::one_way);
        if (!stream) co_return;
        co_await link::write_msg(*stream, *message);
        stream->finish();
    }
}

Wire ControlNode::reply(Client& client, const Wire& request) {
    // The order matters: a refusal covers even registration, while registering, signing in, the
    // directory and updates need no sign-in. Whatever comes after the check of `pushes` may rely
    // on `client.device`.
    if (!refusal.empty()) return wire::Failure{refusal};
    if (const auto* registering = std::get_if<wire::Register>(&request)) {
        client.device = &exchange_.devices.with_key(registering->public_key);
        return wire::Registered{client.device->number};
    }
    if (const auto* hello = std::get_if<wire::Hello>(&request)) return sign_in(client, *hello);
    if (std::holds_alternative<wire::Directory>(request)) return wire::NodeList{signed_directory(exchange_.nodes)};
    if (auto answer = exchange_.updates.answer(request)) return std::move(*answer);
    if (!client.pushes) return wire::Failure{"сначала вход"};
    if (auto answer = answer_by(exchange_.sessions, *client.device, request)) return std::move(*answer);
    if (auto answer = answer_by(exchange_.accounts, *client.device, request)) return std::move(*answer);
    return wire::Failure{wire::unknown_request};
}

Wire ControlNode::sign_in(Client& client, const wire::Hello& hello) {
    Device* device = exchange_.devices.find(hello.public_id);
    // The signature covers the prefix and the number as sent, for example
    // "qzandrel-hello-v1123456789", and is checked with the key stored at registration. So knowing
    // a number is not enough to sign in with it.
    if (!device ||
        !proto::verify_signature(device->key, as_bytes("qzandrel-hello-v1" + hello.public_id), hello.signature))
        return wire::Failure{"ключ не подходит к номеру"};
    client.device = device;
    client.pushes.emplace(loop_);
    // The device, the client and the `push` task each hold a copy, and all must lead to one queue:
    // `tell` fills it, `push` empties it and `serve` closes it.
    device->pushes = client.pushes;
    device->connection = &client;
    device->ip = client.connection.peer().address().to_string();
    // Only after the queue is in place, because `tell` drops messages for a device that has none.
    exchange_.sessions.resume(*device);
    spawn(loop_, "pushes", push(client.shared_from_this(), *client.pushes));
    return wire::HelloAccepted{};
}

}  // namespace qz::servers
