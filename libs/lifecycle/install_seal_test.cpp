#include "lifecycle/install_seal.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "diag/tasks.h"
#include "platform/pipes.h"
#include "support/scratch.h"

namespace qz::lifecycle {
namespace {

using testing::StartsWith;

// What a service answers to a request; nothing: it hangs up. It ends after the answers of all its clients.
using Reply = std::function<std::optional<Bytes>(Bytes request)>;

class InstallSeal : public testing::Test {
protected:
    test::ScratchDir scratch;
    test::ScratchVariable machine{"QZ_PLATFORM_ROOT", scratch.path()}, logs{"QZ_CLIENT_DIR", scratch / "state"};

    // Another process that serves the barrier pipe for `clients` and then ends, or stays when `stays`.
    platform::Process service(Reply reply, int clients = 1, bool stays = false) {
        int ready[2];
        EXPECT_EQ(pipe(ready), 0);
        const pid_t id = fork();
        if (id == 0) {
            Loop loop;
            spawn(loop, "service", serve(loop, ready[1], reply, clients));
            loop.run();
            while (stays) ::pause();
            _exit(0);
        }
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1);
        close(ready[0]);
        close(ready[1]);
        started_.push_back(id);
        return std::move(*platform::Process::hold(id));
    }
    ~InstallSeal() {
        for (const pid_t id : started_) kill(id, SIGKILL);
    }

private:
    static Task<> serve(Loop& loop, int ready, const Reply& reply, int clients) {
        auto server = platform::PipeServer::open(loop, barrier_pipe(getpid()), platform::PipeUsers::administrators);
        if (write(ready, "r", 1) != 1) _exit(1);
        while (clients--) {
            auto client = co_await server->accept();
            Bytes request(32);
            co_await asio::async_read(*client, asio::buffer(request), as_value);
            if (const auto answer = reply(request))
                co_await asio::async_write(*client, asio::buffer(*answer), as_value);
        }
    }
    std::vector<pid_t> started_;
};

TEST_F(InstallSeal, IsGrantedByEchoingTheRequest) {
    const auto host = service(
        [](Bytes request) {
            return as_text(request).starts_with("QZ-INSTALL-GATE!") ? std::optional(request) : std::nullopt;
        },
        1, true);
    EXPECT_EQ(*request_install_seal(host), Seal::yielded);
}

TEST_F(InstallSeal, IsRefusedOnceAndForAllByABusyService) {
    const auto host = service(
        [](Bytes request) {
            std::fill_n(request.begin(), 16, 0);
            return std::optional(request);
        },
        1, true);
    EXPECT_THAT(request_install_seal(host).error().text, StartsWith("SealBusy (None): valid nonce-bound Busy: "));
}

TEST_F(InstallSeal, CountsAsGrantedWhenTheServiceEndsInsteadOfAnswering) {
    EXPECT_EQ(*request_install_seal(service([](Bytes) { return std::nullopt; })), Seal::yielded);
    // A refusal that was meant for somebody else is no answer.
    EXPECT_EQ(*request_install_seal(service([](Bytes) { return Bytes(32, 0); })), Seal::yielded);
}

TEST_F(InstallSeal, ProgramWithoutABarrierCanBeEnded) {
    const auto host = platform::start({.program = "/bin/sleep", .arguments = {"60"}}).value();
    EXPECT_EQ(*request_install_seal(host), Seal::no_barrier);
    EXPECT_TRUE(terminate_legacy_host(host));
    EXPECT_TRUE(host.ended());
    EXPECT_TRUE(terminate_legacy_host(host));
}

}  // namespace
}  // namespace qz::lifecycle
