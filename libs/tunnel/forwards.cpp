/*
 * Listens on local ports and hands each connection to the callback given with the port. open()
 * checks, binds and lists a port, and accept() then keeps exactly one wait going on it, for a
 * connection or for the next try. Those handlers share ownership of the Port and can run after
 * close(), so a closed acceptor is their sign to stop.
 */
#include "tunnel/forwards.h"

#include <fmt/format.h>

#include "base/text.h"
#include "platform/errors.h"

namespace qz::tunnel {

namespace {
constexpr int max_forwards = 16;      // into each session
constexpr auto retry_accept = 200ms;  // when the system is short of descriptors or memory
}  // namespace

// Closing each acceptor keeps handlers that are still queued from using this object: they look at
// the acceptor first.
Forwards::~Forwards() {
    while (!ports_.empty()) close(ports_.back()->forward.local_port);
}

Result<> Forwards::open(Forward forward, Accepted accepted) {
    forward.host = trim(forward.host);
    if (!forward.local_port || !forward.remote_port || forward.host.empty() || forward.host.size() > 253)
        return fail("порт или адрес не подходят");
    // Keeps local ports unique, which close() relies on to find the one that is meant.
    for (const auto& port : ports_)
        if (port->forward.local_port == forward.local_port) return fail("этот порт уже проброшен");
    const auto leads_there = [&](const auto& port) { return port->forward.session == forward.session; };
    if (std::ranges::count_if(ports_, leads_there) >= max_forwards) return fail("слишком много пробросов");

    // Bound to the loopback address, so that other machines can't connect to it.
    const asio::ip::tcp::endpoint here(asio::ip::address_v4::loopback(), forward.local_port);
    const auto port =
        std::make_shared<Port>(forward, std::move(accepted), asio::ip::tcp::acceptor(loop_), Timer(loop_));
    boost::system::error_code error;
    port->acceptor.open(here.protocol(), error);
    // Lets the port be opened again while old connections of it still linger in the system. Each
    // step runs only if those before succeeded, so `error` keeps the first failure.
    if (!error) port->acceptor.set_option(asio::socket_base::reuse_address(true), error);
    if (!error) port->acceptor.bind(here, error);
    if (!error) port->acceptor.listen(asio::socket_base::max_listen_connections, error);
    if (error)
        return fail(fmt::format("порт {} не открылся: {}", forward.local_port, platform::reason_of(error.value())));
    // Listed only once it listens; after a failure the last owner goes and the acceptor closes
    // with it.
    ports_.push_back(port);
    accept(port);
    return {};
}

void Forwards::accept(const std::shared_ptr<Port>& port) {
    port->acceptor.async_accept([this, port](boost::system::error_code error, Connection connection) {
        if (!port->acceptor.is_open()) return;
        if (!error) {
            port->accepted(std::move(connection), port->forward);
            return accept(port);
        }
        // Trying again at once would spin while the shortage lasts.
        port->pause.expires_after(retry_accept);
        port->pause.async_wait([this, port](auto) {
            // Asks the acceptor and not the timer's error: a cancel() that comes after the timer
            // ran out no longer stops this call.
            if (port->acceptor.is_open()) accept(port);
        });
    });
}

void Forwards::close(std::uint16_t local_port) {
    // The number is passed by value, so it outlives the erased Port from which the destructor
    // takes it.
    std::erase_if(ports_, [&](const auto& port) {
        if (port->forward.local_port != local_port) return false;
        boost::system::error_code ignored;
        port->acceptor.close(ignored);
        port->pause.cancel();
        return true;
    });
}

// Changes the entry in place: the next connection is handed over with the new name, and open()
// counts the port under it.
void Forwards::follow(std::string_view session, const std::string& renamed) {
    for (const auto& port : ports_)
        if (port->forward.session == session) port->forward.session = renamed;
}

std::vector<Forward> Forwards::list() const {
    std::vector<Forward> all;
    for (const auto& port : ports_) all.push_back(port->forward);
    return all;
}

}  // namespace qz::tunnel
