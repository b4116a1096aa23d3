#include "lifecycle/install_seal.h"

#include <algorithm>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <thread>

#include "diag/log.h"
#include "diag/tasks.h"
#include "platform/errors.h"
#include "platform/identity.h"
#include "platform/pipes.h"
#include "platform/random.h"
#include "records/fault.h"

namespace qz::lifecycle {
namespace {

using setup::fault;

constexpr auto attempts_limit = 10s;  // for new attempts after a fault
constexpr auto attempts_pause = 100ms;
constexpr auto exchange_limit = 12s;  // longer than the service waits for its host
constexpr auto farewell_limit = 8s;   // for a service that ends without a word
constexpr auto kill_limit = 5s;

constexpr int unknown = 22002;  // a failure after which the service may have yielded

struct Answer {
    enum { none, yields, busy } kind = none;
    std::string write_error;
};

Task<Answer> exchange_with(platform::Pipe& pipe, const ByteArray<32>& request) {
    if (auto [error, size] = co_await asio::async_write(pipe, asio::buffer(request), as_value); error)
        co_return Answer{.write_error = error.message()};
    ByteArray<32> reply{};
    if (auto [error, size] = co_await asio::async_read(pipe, asio::buffer(reply), as_value); error) co_return Answer{};
    if (reply == request) co_return Answer{Answer::yields, {}};
    const bool same_nonce = std::equal(reply.begin() + 16, reply.end(), request.begin() + 16);
    const bool is_busy =
        same_nonce && std::all_of(reply.begin(), reply.begin() + 16, [](auto byte) { return byte == 0; });
    co_return Answer{is_busy ? Answer::busy : Answer::none, {}};
}

Task<> ask(platform::Pipe& pipe, const ByteArray<32>& request, Answer& answer) {
    answer = (co_await within(exchange_limit, exchange_with(pipe, request))).value_or(Answer());
}

Result<Answer> ask(const platform::Process& service, std::string_view marker) {
    Loop loop;
    auto pipe = platform::connect_pipe(loop, barrier_pipe(service.id()));
    if (!pipe) return fault("SealOpen", pipe.error());
    // The number could belong to another process by now.
    const auto peer = platform::peer_of(*pipe);
    if (!peer) return fault("SealPeer", peer.error());
    if (peer->process != service.id() || service.ended()) return fault("SealPeer", {"pipe не принадлежит P1"});

    const auto nonce = new_launch_transaction();
    if (!nonce) return fault("SealNonce", nonce.error());
    ByteArray<32> request;
    std::ranges::copy(*nonce, std::ranges::copy(marker, request.begin()).out);
    Answer answer;
    spawn(loop, "SealExchange", ask(*pipe, request, answer));
    loop.run();
    return answer;
}

Result<Seal> request_once(const platform::Process& service) {
    const auto answer = ask(service, seal_marker);
    if (!answer && answer.error().code == platform::missing) return Seal::no_barrier;
    if (!answer) return fail(answer.error());
    if (!answer->write_error.empty()) return fault("SealWriteUnknown", {answer->write_error, unknown});
    if (answer->kind == Answer::yields) return Seal::yielded;
    if (answer->kind == Answer::busy && service.ended())
        return fault("SealBusyUnknown", {"P1 вышел до Busy proof", unknown});
    if (answer->kind == Answer::busy)
        return fault(
            "SealBusy",
            {"valid nonce-bound Busy: служба занята активным сеансом — завершите сеансы и повторите", service_is_busy});
    if (service.wait(farewell_limit)) return Seal::yielded;
    return fault("SealAckUnknown", {"ответ seal потерян, выход P1 не подтверждён", unknown});
}

}  // namespace

std::string barrier_pipe(std::uint32_t process) { return fmt::format("Q-Zandrel.InstallBarrier.v1-{}", process); }

Result<ByteArray<16>> new_launch_transaction() {
    auto bytes = platform::random_bytes<16>();
    if (bytes && *bytes == ByteArray<16>()) return fail("нулевой nonce транзакции");
    return bytes;
}

Result<Seal> request_install_seal(const platform::Process& service) {
    const auto start = std::chrono::steady_clock::now();
    bool had_barrier = false;
    for (;;) {
        const auto seal = request_once(service);
        // Who had a barrier a moment ago is no old program without one: it has yielded.
        if (seal) return had_barrier ? Seal::yielded : *seal;
        if (seal.error().code == service_is_busy || std::chrono::steady_clock::now() - start >= attempts_limit)
            return seal;
        had_barrier |= seal.error().code == unknown;
        std::this_thread::sleep_for(attempts_pause);
    }
}

bool is_busy(const platform::Process& service) {
    const auto answer = ask(service, question_marker);
    return answer && answer->kind == Answer::busy;
}

Result<> terminate_legacy_host(const platform::Process& host) {
    if (host.ended()) return {};
    const auto killed = host.kill();
    if (!killed && killed.error().code == platform::denied) {
        diag("завершение host {} недоступно: {}; {}", host.id(), killed.error().text, platform::token_facts());
        return {};
    }
    if (!killed && killed.error().code != platform::gone) return fault("TerminateProcess", killed.error());
    if (!host.wait(kill_limit)) return fault("TerminateWait", {"host не подтвердил завершение"});
    return {};
}

}  // namespace qz::lifecycle
