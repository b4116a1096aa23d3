#include "channel/service/local_server.h"

#include <gtest/gtest.h>

#include "platform/pipes.h"
#include "support/run.h"
#include "support/scratch.h"

using namespace qz;

namespace {

TEST(LocalServer, KnowsProgramsByTheirNames) {
    const std::pair<const char*, std::optional<Role>> cases[] = {
        {"Q-ZANDREL-CLIENT", Role::Client},
        {"qzandrel-client-beta", Role::Client},
        {"q-zandrel-admin", Role::Admin},
        {"qzandrel-admin-", Role::Admin},
        {"q-zandrel-client-service", {}},
        {"qzandrel-client-service", {}},
        {"q-service", {}},
        {"q-zandrel-clientx", {}},
        {"q-zandrel", {}},
        {"", {}},
    };
    for (const auto& [name, role] : cases)
        EXPECT_EQ(role_of_program(name + platform::program_file_name("")), role) << name;
}

TEST(LocalServer, WaitsForAPipeThatAnotherServiceStillHolds) {
    test::ScratchDir folder;
    test::ScratchVariable state("QZ_CLIENT_DIR", folder.path()), root("QZ_PLATFORM_ROOT", folder.path());
    Loop loop;
    int calls = 0;
    auto other = platform::PipeServer::open(loop, "p", platform::PipeUsers::everyone);
    ASSERT_TRUE(other);
    std::optional<LocalServer> server(std::in_place, loop, GatePass{}, [](HostCmd) { return true; });
    server->serve_pipe("p", [&] { ++calls; });
    for (int failures = 1; failures < 60; ++failures) {
        loop.poll();
        advance_clock(500ms);
        wake_timers(loop);
    }
    EXPECT_EQ(calls, 1);
    ASSERT_TRUE(test::run_until(loop, [&] { return calls == 2; }));
    other = fail("");
    advance_clock(500ms);
    wake_timers(loop);
    ASSERT_TRUE(test::run_until(loop, [&] { return platform::connect_pipe(loop, "p").has_value(); }));

    // The name is free once the server has gone.
    server.reset();
    ASSERT_TRUE(test::run_until(loop, [&] { return !platform::connect_pipe(loop, "p"); }));
}

}  // namespace
