#include "platform/pipes.h"

#include <errno.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>

#include "platform/errors.h"
#include "platform/linux/lock_file.h"

namespace qz::platform {
namespace {

// A lack of handles or memory, or a client that has gone already, must not end a server.
constexpr int passing[] = {EMFILE, ENFILE, ENOBUFS, ENOMEM, ECONNABORTED};
constexpr auto retry_accept = 200ms;

Path folder_in(const Path& run_folder) { return run_folder / "pipes"; }

std::string name_for(const std::string& name, std::uint32_t user) { return fmt::format("{}.of-{}", name, user); }

Handle new_socket() { return Handle(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)); }

// A socket's address holds 107 bytes, which a deep folder would not fit into: so it starts at the open folder.
sockaddr_un address_of(const Handle& folder, const std::string& name) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    std::snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/%s", folder.get(), name.c_str());
    return address;
}

Result<Handle> connect_in(const Path& run_folder, const std::string& name) {
    const Handle folder(open(folder_in(run_folder).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!folder) return os_failure(name);
    auto socket = new_socket();
    const auto address = address_of(folder, name);
    if (connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return socket;
    // What a dead server left behind is no server; a live one that lets nobody in for now is busy.
    return os_failure(name, errno == ECONNREFUSED ? ENOENT : errno == EAGAIN ? EBUSY : errno);
}

}  // namespace

Result<PipeServer> PipeServer::open(Loop& loop, std::string_view name, PipeUsers users) {
    return open_file(loop, file_name_of(name), users == PipeUsers::everyone ? 0666 : 0600, geteuid());
}

Result<PipeServer> PipeServer::open_for(Loop& loop, std::string_view name, std::uint32_t user) {
    return open_file(loop, name_for(file_name_of(name), user), 0600, user);
}

Result<PipeServer> PipeServer::open_file(Loop& loop, const std::string& name, unsigned mode, std::uint32_t owner) {
    const auto path = folder_in(run_folder());
    std::error_code error;
    create_directories(path, error);
    const Handle folder(::open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!folder) return os_failure(path.string());

    auto lock = lock_file(path / (name + ".lock"));
    if (!lock) return fail(lock.error());
    unlinkat(folder.get(), name.c_str(), 0);
    auto socket = new_socket();
    const auto address = address_of(folder, name);
    // Nobody gets in before `listen`, so the rights can come after the name.
    if (bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        fchmodat(folder.get(), name.c_str(), mode, 0) != 0 ||
        (owner != geteuid() && fchownat(folder.get(), name.c_str(), owner, gid_t(-1), AT_SYMLINK_NOFOLLOW) != 0) ||
        listen(socket.get(), SOMAXCONN) != 0)
        return os_failure(name);
    return PipeServer({loop, Pipe::protocol_type(), socket.release()}, std::move(*lock), path / name);
}

Task<Result<Pipe>> PipeServer::accept() {
    for (;; co_await pause_for(retry_accept)) {
        auto [error, pipe] = co_await acceptor_.async_accept(as_value);
        if (!error) co_return std::move(pipe);
        if (std::ranges::find(passing, error.value()) == std::end(passing))
            co_return os_failure(path_.filename().string(), error.value());
    }
}

PipeServer::~PipeServer() {
    if (!lock_) return;
    unlink(path_.c_str());
    unlink((path_.string() + ".lock").c_str());
}

Result<Pipe> connect_pipe(Loop& loop, std::string_view pipe) {
    const auto name = file_name_of(pipe);
    Result<Handle> socket = fail("");
    for (const auto& folder : {run_folder(), shared_run_folder()})
        for (const auto& file : {name_for(name, geteuid()), name}) {
            socket = connect_in(folder, file);
            if (socket) return Pipe(loop, Pipe::protocol_type(), socket->release());
            if (socket.error().code != missing) return fail(socket.error());
        }
    return fail(socket.error());
}

Result<Pipe> connect_pipe(Loop& loop, std::string_view name, const Process& server) {
    const auto user = server.user();
    if (!user) return fail(user.error());
    auto socket = connect_in(run_folder_of(*user), file_name_of(name));
    if (!socket) return fail(socket.error());
    Pipe pipe(loop, Pipe::protocol_type(), socket->release());
    const auto peer = peer_of(pipe);
    if (!peer) return fail(peer.error());
    // Only now is it certain that the number still meant this process.
    if (peer->process != server.id() || server.ended()) return fail(std::string(name) + ": served by another process");
    return pipe;
}

Result<PipePeer> peer_of(Pipe& pipe) {
    ucred peer;
    socklen_t size = sizeof peer;
    if (getsockopt(pipe.native_handle(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) return os_failure("SO_PEERCRED");
    return PipePeer{std::uint32_t(peer.pid), peer.uid};
}

}  // namespace qz::platform
