#include "barrier.h"

#include <unistd.h>

#include <algorithm>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "diag/log.h"
#include "lifecycle/install_seal.h"
#include "platform/errors.h"
#include "platform/pipes.h"

namespace q_service {
namespace {

using namespace qz;

constexpr auto session_limit = 11s;  // one silent client must not keep the others out
constexpr auto verdict_limit = 10s;  // for the host to say whether it is busy
using lifecycle::question_marker, lifecycle::seal_marker;

// Whether the host yields, or would. However this ends, the gate waits for nobody afterwards.
Task<bool> verdict(Loop& loop, lifecycle::InstallationGate& gate, std::uint32_t installer_process, bool only_asks) {
    Inbox<bool> answer(loop, 1);
    const auto ticket = gate.request_seal(
        installer_process, [answer, only_asks](bool yields) { return answer.push(yields) && !only_asks; });
    if (ticket.answer) co_return *ticket.answer;
    struct Leave {
        Inbox<bool>& answer;
        lifecycle::InstallationGate& gate;
        std::uint64_t id;
        ~Leave() {
            answer.close();
            gate.abandon_seal(id);
        }
    } const leave{answer, gate, ticket.id};
    const auto said = co_await within(verdict_limit, answer.pop());
    co_return said ? *said : answer.try_pop().value_or(false);
}

// The request is a marker and a number of the client's choice; a yes repeats both, a no has zeros for the marker.
Task<Result<>> serve_connected(Loop& loop, platform::Pipe& pipe, lifecycle::InstallationGate& gate) {
    ByteArray<32> message;
    if (const auto [error, size] = co_await asio::async_read(pipe, asio::buffer(message), as_value); error)
        co_return error == asio::error::eof ? Result<>(fail("early eof")) : platform::os_failure({}, error.value());
    const auto marker = as_text(message).substr(0, seal_marker.size());
    const auto nonce = std::span(message).subspan(marker.size());
    if ((marker != seal_marker && marker != question_marker) ||
        std::ranges::count(nonce, 0) == std::ptrdiff_t(nonce.size()))
        co_return Result<>();

    const auto installer = platform::peer_of(pipe);
    if (!installer) co_return fail(installer.error());
    if (!co_await verdict(loop, gate, installer->process, marker == question_marker))
        std::fill_n(message.begin(), seal_marker.size(), 0);
    const auto [error, size] = co_await asio::async_write(pipe, asio::buffer(message), as_value);
    if (error) co_return platform::os_failure({}, error.value());
    co_return Result<>();
}

}  // namespace

Task<Result<>> serve_barrier(Loop& loop, lifecycle::InstallationGate& gate) {
    auto server =
        platform::PipeServer::open(loop, lifecycle::barrier_pipe(getpid()), platform::PipeUsers::administrators);
    if (!server) co_return fail(server.error());
    for (;;) {
        auto pipe = co_await server->accept();
        if (!pipe) co_return fail(pipe.error());
        const auto session = co_await within(session_limit, serve_connected(loop, *pipe, gate));
        if (gate.sealed()) co_return Result<>();
        if (!session || !*session) diag("барьерная сессия: {}", session ? session->error().text : "срок вышел");
    }
}

}  // namespace q_service
