// Named pipes between the programs of this PC: sockets in the run folder, opened by name.
#pragma once
#include <boost/asio/local/stream_protocol.hpp>
#include <cstdint>
#include <string_view>

#include "base/loop.h"
#include "platform/files.h"
#include "platform/processes.h"

namespace qz::platform {

using Pipe = asio::local::stream_protocol::socket;

enum class PipeUsers { administrators /* and whoever serves it */, everyone };

// Serves a name; `already_there` while another process does. The name goes with this, or with the process.
class PipeServer {
public:
    static Result<PipeServer> open(Loop& loop, std::string_view name, PipeUsers users);
    // Serves it for one user besides: others may keep everybody waiting at the pipe for all, but not him.
    static Result<PipeServer> open_for(Loop& loop, std::string_view name, std::uint32_t user);
    PipeServer(PipeServer&&) = default;
    ~PipeServer();

    Task<Result<Pipe>> accept();

private:
    static Result<PipeServer> open_file(Loop& loop, const std::string& name, unsigned mode, std::uint32_t owner);
    PipeServer(asio::local::stream_protocol::acceptor acceptor, Handle lock, Path path)
        : acceptor_(std::move(acceptor)), lock_(std::move(lock)), path_(std::move(path)) {}
    asio::local::stream_protocol::acceptor acceptor_;
    Handle lock_;
    Path path_;
};

// `missing` when nobody serves the name, `busy` while its server keeps too many others waiting.
// Names of this user come before those of the whole PC, and pipes for him alone before those for all.
Result<Pipe> connect_pipe(Loop& loop, std::string_view name);

// The same for a pipe that `server` serves, whoever's process that is; fails when another one does.
Result<Pipe> connect_pipe(Loop& loop, std::string_view name, const Process& server);

// The process at the other end, as it was when it connected or began to serve.
struct PipePeer {
    std::uint32_t process, user;
};
Result<PipePeer> peer_of(Pipe& pipe);

}  // namespace qz::platform
