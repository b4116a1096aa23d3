#include "channel/service/local_server.h"

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <map>
#include <set>

#include "base/beat.h"
#include "diag/log.h"
#include "diag/tasks.h"
#include "platform/pipes.h"
#include "platform/processes.h"

namespace qz {

using asio::ip::tcp;

namespace {
constexpr auto retry_name = 500ms;    // while another process serves the pipe
constexpr int failures_a_line = 120;  // one line a minute
constexpr int failures_a_call = 60;   // one clean-up in 30 s
constexpr auto retry_accept = 200ms;
constexpr auto between_programs = 1ms;  // or whoever connects over and over would keep us at it
constexpr auto look_for_users = 1s;
constexpr int most_of_one_user = 16;
constexpr int send_buffer = 4 << 20;  // whole pictures leave at once
}  // namespace

struct LocalServer::State {
    State(Loop& loop, const GatePass& gate, HostCommands to_host)
        : loop(loop), gate(gate), host([this, to_host = std::move(to_host)](HostCmd command) {
              return !ended && to_host(std::move(command));
          }) {}

    Loop& loop;
    const GatePass gate;
    const HostCommands host;
    std::map<Stream*, std::optional<std::uint32_t>> connections;  // whose; unknown over TCP
    Timer stop{loop, Instant::max()};                             // cancelled at the end
    bool ended = false;
};

LocalServer::LocalServer(Loop& loop, const GatePass& gate, HostCommands host)
    : state_(std::make_shared<State>(loop, gate, std::move(host))) {}

LocalServer::~LocalServer() {
    state_->ended = true;
    state_->stop.cancel();
    for (const auto& [connection, user] : state_->connections) hang_up(*connection);
}

namespace {

using StateRef = std::shared_ptr<LocalServer::State>;

Task<> serve(StateRef state, Stream stream, Caller caller) {
    state->connections[&stream] = caller.role ? std::optional(caller.user) : std::nullopt;
    struct Listed {
        ~Listed() { state.connections.erase(&stream); }
        LocalServer::State& state;
        Stream& stream;
    } const listed{*state, stream};
    co_await serve_program(stream, std::move(caller), state->gate, state->host);
}

// Nothing for a program that has no business here, nor for one of somebody who isn't logged on.
std::optional<Caller> caller_of(platform::Pipe& pipe) {
    const auto peer = platform::peer_of(pipe);
    if (!peer) return {};
    const auto process = platform::Process::hold(peer->process);
    const auto image = process ? process->image() : fail(process.error());
    const auto role = image ? role_of_program(image->filename().string()) : std::nullopt;
    if (!role) return {};
    auto identity = platform::window_identity(peer->user);
    if (!identity && !platform::is_our_equal(peer->user)) return {};
    Caller caller{.role = role, .identity = {}, .user = peer->user};
    if (identity) caller.identity = std::move(*identity);
    return caller;
}

using User = std::optional<std::uint32_t>;

// For one user, or for all.
Task<platform::PipeServer> hold_name(StateRef state, std::string name, User user, std::function<void()> taken) {
    for (int failures = 0;; co_await pause_for(retry_name)) {
        auto server = user ? platform::PipeServer::open_for(state->loop, name, *user)
                           : platform::PipeServer::open(state->loop, name, platform::PipeUsers::everyone);
        if (server) {
            if (failures) diag("канал окон {} поднят после {} неудачных привязок", name, failures);
            co_return std::move(*server);
        }
        ++failures;
        if (failures == 1 || failures % failures_a_line == 0)
            diag("канал окон {} занят или недоступен ({}): оконный IPC в ожидании освобождения, привязка повторяется",
                 name, server.error().text);
        if (taken && (failures == 1 || failures % failures_a_call == 0)) taken();
    }
}

// No user of this PC may take the service away from the others.
bool may_connect(const LocalServer::State& state, const Caller& caller) {
    const auto theirs = [&](const auto& connection) { return connection.second == caller.user; };
    return std::ranges::count_if(state.connections, theirs) < most_of_one_user;
}

Task<> accept_pipes(StateRef state, std::string name, User user, std::function<void()> taken) {
    auto server = co_await hold_name(state, std::move(name), user, std::move(taken));
    for (;;) {
        auto pipe = co_await server.accept();
        if (pipe)
            contain("окно", [&] {
                if (auto caller = caller_of(*pipe); caller && may_connect(*state, *caller))
                    spawn(state->loop, "окно", serve(state, std::move(*pipe), std::move(*caller)));
            });
        co_await pause_for(pipe ? between_programs : retry_accept);
    }
}

// Runs a task until the server goes.
Task<> while_serving(StateRef state, Task<> task) {
    using namespace asio::experimental::awaitable_operators;
    co_await (std::move(task) || state->stop.async_wait(as_value));
}

// Whoever is logged on gets a pipe of his own: the others could fill the one for all.
Task<> accept_users(StateRef state, std::string name) {
    for (std::set<std::uint32_t> served;; co_await pause_for(till_beat(look_for_users)))
        for (const auto& session : platform::sessions())
            if (session.user && !platform::is_our_equal(*session.user) && served.insert(*session.user).second)
                spawn(state->loop, "канал окон", while_serving(state, accept_pipes(state, name, session.user, {})));
}

Task<> accept_tcp(StateRef state, tcp::acceptor acceptor) {
    for (;;) {
        auto [error, connection] = co_await acceptor.async_accept(as_value);
        if (error) {
            co_await pause_for(retry_accept);
            continue;
        }
        // The listener itself may be bound to an address that others reach.
        const auto from = connection.remote_endpoint(error).address();
        if (error || !from.is_loopback()) continue;
        connection.set_option(tcp::no_delay(true), error);
        connection.set_option(asio::socket_base::send_buffer_size(send_buffer), error);
        spawn(state->loop, "окно", serve(state, std::move(connection), {}));
    }
}

}  // namespace

void LocalServer::serve_pipe(std::string name, std::function<void()> taken) {
    spawn(state_->loop, "канал окон", while_serving(state_, accept_users(state_, name)));
    spawn(state_->loop, "канал окон",
          while_serving(state_, accept_pipes(state_, std::move(name), {}, std::move(taken))));
}

Result<tcp::endpoint> LocalServer::serve_tcp(const tcp::endpoint& address) {
    boost::system::error_code error;
    tcp::acceptor acceptor(state_->loop);
    acceptor.open(address.protocol(), error);
    boost::system::error_code ignored;
    acceptor.set_option(asio::socket_base::send_buffer_size(send_buffer), ignored);
    acceptor.set_option(tcp::acceptor::reuse_address(true), ignored);  // for a service that comes back to its port
    if (!error) acceptor.bind(address, error);
    if (!error) acceptor.listen(1024, error);
    if (error) return fail(error.message());
    const auto bound = acceptor.local_endpoint();
    spawn(state_->loop, "канал окон", while_serving(state_, accept_tcp(state_, std::move(acceptor))));
    return bound;
}

std::optional<Role> role_of_program(std::string_view file_name) {
    std::string name(file_name);
    for (char& c : name)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    const std::string suffix = platform::program_file_name("");
    if (!name.ends_with(suffix)) return {};
    name.resize(name.size() - suffix.size());

    if (name.ends_with("-service")) return {};  // older services were called like a Client
    for (const auto& program : product::programs)
        for (const auto known : program.names)
            if (program.role && (name + '-').starts_with(std::string(known) + '-')) return program.role;
    return {};
}

}  // namespace qz
