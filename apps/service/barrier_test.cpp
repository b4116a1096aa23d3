#include "barrier.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "diag/tasks.h"
#include "lifecycle/install_seal.h"
#include "platform/pipes.h"
#include "support/run.h"
#include "support/scratch.h"

using namespace testing;
namespace q_service {
namespace {

using namespace qz;

struct Barrier : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()}, state{"QZ_CLIENT_DIR", dir.path()};
    Loop loop;
    lifecycle::InstallationGate gate;
    std::optional<Result<>> end;

    Barrier() {
        spawn(loop, "barrier", serve(*this));
        loop.poll();
    }
    static Task<> serve(Barrier& me) { me.end = co_await serve_barrier(me.loop, me.gate); }

    // What an installer gets back for `request`; empty when the pipe just closes.
    std::string ask(std::string request) { return test::drive(loop, ask(*this, std::move(request))); }
    static Task<std::string> ask(Barrier& me, std::string request) {
        auto pipe = platform::connect_pipe(me.loop, lifecycle::barrier_pipe(getpid())).value();
        (void)co_await asio::async_write(pipe, asio::buffer(request), as_value);
        if (request.size() < 32) pipe.shutdown(pipe.shutdown_send);
        std::string answer(32, '?');
        const auto [error, size] = co_await asio::async_read(pipe, asio::buffer(answer), as_value);
        answer.resize(size);
        co_return answer;
    }
    static Task<> wait(Barrier& me, std::string& got) { got = co_await ask(me, me.marker + me.nonce); }
    // The host, which looks at the gate now and then.
    void answer(bool busy) { spawn(loop, "host", decide(*this, busy)); }
    static Task<> decide(Barrier& me, bool busy) {
        for (int turn = 0; turn < 100 && !me.gate.sealed(); ++turn) {
            me.gate.decide(busy);
            co_await pause_for(1ms);
        }
    }
    std::string log() { return test::read_text(dir / "logs/qz_service_tests.log"); }

    const std::string marker = "QZ-INSTALL-GATE!", nonce = "0123456789abcdef", none = std::string(16, '\0');
};

TEST_F(Barrier, An_idle_service_yields_and_then_stops) {
    answer(false);
    EXPECT_EQ(ask(marker + nonce), marker + nonce);
    EXPECT_TRUE(test::run_until(loop, [&] { return end.has_value(); }));
    EXPECT_TRUE(*end);
}

TEST_F(Barrier, A_busy_service_refuses_and_goes_on) {
    answer(true);
    EXPECT_EQ(ask(marker + nonce), none + nonce);
    EXPECT_EQ(ask(marker + nonce), none + nonce);
    EXPECT_FALSE(end);
}

TEST_F(Barrier, Whoever_only_asks_ends_nothing) {
    const std::string question = "QZ-INSTALL-FREE?";
    answer(false);
    EXPECT_EQ(ask(question + nonce), question + nonce);
    EXPECT_FALSE(gate.sealed());
    EXPECT_EQ(ask(marker + nonce), marker + nonce);
}

TEST_F(Barrier, A_host_that_says_nothing_counts_as_busy) {
    std::string got;
    spawn(loop, "installer", wait(*this, got));
    for (int turn = 0; turn < 20; ++turn) loop.poll();
    advance_clock(10s);
    wake_timers(loop);
    EXPECT_TRUE(test::run_until(loop, [&] { return !got.empty(); }));
    EXPECT_EQ(got, none + nonce);
    gate.decide(false);
    EXPECT_FALSE(gate.sealed()) << "nobody waits any more";
}

TEST_F(Barrier, Silence_keeps_the_others_out_only_for_a_while) {
    const auto silent = platform::connect_pipe(loop, lifecycle::barrier_pipe(getpid())).value();
    for (int turn = 0; turn < 20; ++turn) loop.poll();
    advance_clock(11s);
    wake_timers(loop);
    answer(true);
    EXPECT_EQ(ask(marker + nonce), none + nonce);
    EXPECT_THAT(log(), HasSubstr("барьерная сессия: срок вышел"));
}

TEST_F(Barrier, Nonsense_gets_no_answer_and_keeps_nobody_out) {
    EXPECT_EQ(ask(marker + none), "");
    EXPECT_EQ(ask("qz-install-gate!" + nonce), "");
    EXPECT_EQ(log(), "");
    EXPECT_EQ(ask(marker + "0123"), "");
    EXPECT_THAT(log(), HasSubstr("барьерная сессия: early eof"));
    answer(true);
    EXPECT_EQ(ask(marker + nonce), none + nonce);
}

}  // namespace
}  // namespace q_service
