/*
 * Gives the connection and stream handles their coroutines, on top of Core and Socket. The waiting
 * tasks share one pattern: look at the state, and if it allows nothing yet, wait for a signal and
 * look again, since a signal says only that something changed. Handles share a Hold, whose
 * destructor closes the connection; that sets `end` and raises the signals, so that waiting tasks
 * can finish.
 */
#include "link/quic.h"

#include "link/quic_socket.h"
#include "proto/sha256.h"

namespace qz::quic {

// Handles share one of these; tasks hold only what lies behind it, so that they don't keep a connection open.
struct Hold {
    std::shared_ptr<Socket> socket;
    std::shared_ptr<Core> core;
    // Runs while both members still exist, so the farewell can go out through the socket; after an
    // earlier end it does nothing.
    ~Hold() { core->close({}); }
};

namespace {

std::optional<Error> write_error(const Core& core, const Pipe& pipe) {
    if (core.end) return core.end;
    if (pipe.out_error) return pipe.out_error;
    if (pipe.finishing) return Error{"поток закрыт"};
    return {};
}

// One writer's turn on a stream.
struct Turn {
    explicit Turn(Pipe& pipe) : pipe(pipe) { pipe.writing = true; }
    // Also runs when the writer fails or its task is destroyed, so the next writer is not left
    // waiting.
    ~Turn() {
        pipe.writing = false;
        pipe.writable.raise();
    }
    Pipe& pipe;
};

// Writers queue on `writing`, and each keeps its turn until all its bytes are handed over, even
// while it waits for room. Errors are looked at again after every wait because the stream may have
// ended meanwhile.
Task<Result<>> write_all(std::shared_ptr<Core> core, std::shared_ptr<Pipe> pipe, ByteView bytes) {
    while (pipe->writing && !write_error(*core, *pipe)) co_await pipe->writable.wait();
    if (auto error = write_error(*core, *pipe)) co_return fail(*error);
    const Turn turn(*pipe);
    while (!bytes.empty()) {
        if (const auto part = bytes.first(std::min(bytes.size(), core->room(*pipe))); !part.empty()) {
            core->write(*pipe, part);
            bytes = bytes.subspan(part.size());
        } else {
            co_await pipe->writable.wait();
        }
        if (auto error = write_error(*core, *pipe)) co_return fail(*error);
    }
    co_return Result<>();
}

Task<Result<std::size_t>> read_some(std::shared_ptr<Core> core, std::shared_ptr<Pipe> pipe,
                                    std::span<std::uint8_t> to) {
    for (;;) {
        if (pipe->released) co_return fail("поток закрыт");
        // Bytes already buffered are handed out before an end or error is told, and a finished
        // stream reads as 0 even after the connection has ended.
        if (const auto size = core->read(*pipe, to)) co_return size;
        if (pipe->in_finished) co_return std::size_t(0);
        if (pipe->in_error) co_return fail(*pipe->in_error);
        if (core->end) co_return fail(*core->end);
        co_await pipe->readable.wait();
    }
}

Task<bool> wait_delivered(std::shared_ptr<Core> core, std::shared_ptr<Pipe> pipe) {
    while (!write_error(*core, *pipe) && !pipe->out.empty()) co_await pipe->writable.wait();
    co_return pipe->out.empty();
}

}  // namespace

Stream& Stream::operator=(Stream&& other) noexcept {
    // The former stream goes to `other` and is released when that one goes.
    std::swap(connection_, other.connection_);
    std::swap(pipe_, other.pipe_);
    return *this;
}
Stream::~Stream() {
    if (pipe_) connection_->core->release(*pipe_);
}

Task<Result<>> Stream::write(ByteView bytes) { return write_all(connection_->core, pipe_, bytes); }
Task<bool> Stream::delivered() { return wait_delivered(connection_->core, pipe_); }
void Stream::finish() { connection_->core->finish(*pipe_); }
Task<Result<std::size_t>> Stream::read(std::span<std::uint8_t> to) { return read_some(connection_->core, pipe_, to); }
void Stream::set_priority(int priority) { pipe_->priority = priority; }

// `take` asks the transport for the stream; it has none yet when that yields nothing.
template <class Take>
Task<Result<Stream>> Connection::next(std::shared_ptr<Core> core, std::weak_ptr<Hold> hold, Take take) {
    for (;;) {
        if (core->end) co_return fail(*core->end);
        // lock() yields a Hold here: its destructor would have set `end`, and nothing has
        // suspended since that was checked.
        if (auto pipe = take(*core)) co_return Stream(hold.lock(), std::move(pipe));
        co_await core->changed.wait();
    }
}

Task<Result<Stream>> Connection::open(Kind kind) {
    return next(hold_->core, hold_, [kind](Core& core) { return core.open(kind); });
}
Task<Result<Stream>> Connection::accept(Kind kind) {
    return next(hold_->core, hold_, [kind](Core& core) { return core.next_arrived(kind); });
}
void Connection::close(std::string_view reason) { hold_->core->close(reason); }
Task<Error> Connection::ended() {
    // The core is a parameter and not a capture: parameters live in the coroutine's frame, while
    // captures would go with the lambda at the end of the statement.
    return [](std::shared_ptr<Core> core) -> Task<Error> {
        while (!core->end) co_await core->changed.wait();
        co_return *core->end;
    }(hold_->core);
}
std::optional<Error> Connection::end_reason() const { return hold_->core->end; }
Address Connection::peer() const { return hold_->core->peer; }

Task<Result<Connection>> connect(Address server, std::string server_name, Bytes certificate) {
    auto& loop = static_cast<Loop&>((co_await asio::this_coro::executor).context());
    auto trust = trust_only(certificate);
    if (!trust) co_return fail(trust.error());
    auto socket = Socket::open(loop, Address(server.protocol(), 0));
    if (!socket) co_return fail(socket.error());
    auto core = Core::to_server(**socket, server, std::move(server_name), std::move(*trust));
    if (!core) co_return fail(core.error());
    // Made before the handshake is complete, so that failing or dropping this task closes the
    // connection.
    Connection connection(std::make_shared<Hold>(*socket, *core));
    for (;;) {
        if ((*core)->end) co_return fail(*(*core)->end);
        if ((*core)->established) co_return connection;
        co_await (*core)->changed.wait();
    }
}

Result<Server> Server::listen(Loop& loop, Address at, ByteView certificate, std::string_view private_key_pem) {
    auto own = identity(certificate, private_key_pem);
    if (!own) return fail(own.error());
    // The hash gives the same key for the same private key text at each start, with nothing more
    // to store.
    auto socket = Socket::open(loop, at, std::move(*own), Key32(proto::sha256(as_bytes(private_key_pem))));
    if (!socket) return fail(socket.error());
    return Server(std::move(*socket));
}

Server& Server::operator=(Server&& other) noexcept {
    std::swap(socket_, other.socket_);
    return *this;
}
Server::~Server() {
    // Connections hold the socket as well, so letting go of this pointer alone would not end them.
    if (socket_) socket_->shut();
}

Address Server::address() const { return socket_->local; }

Task<std::optional<Connection>> Server::accept() {
    return [](std::weak_ptr<Socket> weak) -> Task<std::optional<Connection>> {
        for (;;) {
            const auto socket = weak.lock();
            // That the socket still exists is not enough: connections may keep it after the server
            // has shut it.
            if (!socket || !socket->is_open()) co_return std::nullopt;
            // Clients whose connection ended while they were queued are passed over.
            while (auto core = socket->next_client())
                if (!core->end) co_return Connection(std::make_shared<Hold>(socket, std::move(core)));
            co_await socket->changed.wait();
        }
    }(socket_);
}

}  // namespace qz::quic
