// QUIC connections over TLS 1.3 and the byte streams in them, for both ends.
//
//   auto connection = co_await quic::connect(address, "name", certificate);
//   auto stream = co_await connection->open();
//   co_await stream->write(request);
//   stream->finish();
//   while (auto size = co_await stream->read(buffer)) ...
//
// A client accepts exactly one certificate, the one it is given. Everything belongs to one loop. Connection and Stream
// are handles: when the last one of a connection goes, it is closed. Tasks started on a handle may outlive it; they
// then end with an error. A stream that is let go before its end is reset.
#pragma once
#include <boost/asio/ip/udp.hpp>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/bytes.h"
#include "base/loop.h"
#include "base/result.h"

namespace qz::quic {

using Address = asio::ip::udp::endpoint;

// Behind the handles: a UDP socket, a connection, what keeps it open, and the buffers of a stream.
class Socket;
class Core;
struct Hold;
struct Pipe;

class Stream {
public:
    Stream() = default;  // of no use until one is assigned
    Stream(Stream&&) noexcept = default;
    Stream& operator=(Stream&&) noexcept;
    ~Stream();

    // Returns once everything is on its way; waits while peer or network take no more. `bytes` must stay until then.
    // Writes of several tasks go out whole, one after the other.
    Task<Result<>> write(ByteView bytes);
    // Waits until the peer has all that was written; false when it never will.
    Task<bool> delivered();
    // Ends the sending side after what was written.
    void finish();

    // At least one byte into `to`; 0 when the peer has finished. One task at a time may read.
    Task<Result<std::size_t>> read(std::span<std::uint8_t> to);

    // Streams with a higher number send first; all start at 0.
    void set_priority(int priority);

private:
    friend class Connection;
    Stream(std::shared_ptr<Hold> connection, std::shared_ptr<Pipe> pipe)
        : connection_(std::move(connection)), pipe_(std::move(pipe)) {}
    std::shared_ptr<Hold> connection_;
    std::shared_ptr<Pipe> pipe_;
};

enum class Kind {
    two_way,
    one_way,  // only the side that opens it writes
};

class Connection {
public:
    Connection() = default;
    // Waits while the peer allows no further stream. The peer hears of a stream with its first byte.
    Task<Result<Stream>> open(Kind kind = Kind::two_way);
    // The next stream that the peer opened, in the order in which it did.
    Task<Result<Stream>> accept(Kind kind = Kind::two_way);

    // Ends the connection for both sides; what the peer has not received yet is lost.
    void close(std::string_view reason = {});
    // Waits for the end, whoever brings it, and tells why.
    Task<Error> ended();
    // The same without waiting; nothing while it lives.
    std::optional<Error> end_reason() const;

    Address peer() const;

private:
    friend class Server;
    friend Task<Result<Connection>> connect(Address, std::string, Bytes);
    explicit Connection(std::shared_ptr<Hold> hold) : hold_(std::move(hold)) {}
    template <class Take>
    static Task<Result<Stream>> next(std::shared_ptr<Core> core, std::weak_ptr<Hold> hold, Take take);
    std::shared_ptr<Hold> hold_;
};

// Fails after 30 s without an answer; a shorter limit is the caller's (base/loop.h, within).
Task<Result<Connection>> connect(Address server, std::string server_name, Bytes certificate);

// The serving end.
class Server {
public:
    static Result<Server> listen(Loop& loop, Address at, ByteView certificate, std::string_view private_key_pem);
    Server() = default;
    Server(Server&&) noexcept = default;
    Server& operator=(Server&&) noexcept;
    ~Server();  // closes all its connections

    Address address() const;
    // The next client that has completed its handshake; nothing when the server goes.
    Task<std::optional<Connection>> accept();

private:
    explicit Server(std::shared_ptr<Socket> socket) : socket_(std::move(socket)) {}
    std::shared_ptr<Socket> socket_;
};

}  // namespace qz::quic
