#include "channel/service/local_server.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/pipes.h"
#include "platform/processes.h"
#include "support/run.h"
#include "support/scratch.h"
#include "support/soon.h"

using namespace qz;

namespace {

// Under this name the test is a program that takes all that it gets.
const bool is_test_run = [] {
    if (platform::own_image().filename() != "q-zandrel-client") return true;
    Loop loop;
    std::vector<platform::Pipe> pipes;
    for (int i = 0; i < 200; ++i)
        if (auto pipe = platform::connect_pipe(loop, "p")) pipes.push_back(std::move(*pipe));
    const auto open = [&] {
        return std::ranges::count_if(pipes, [](platform::Pipe& pipe) {
            pipe.non_blocking(true);
            boost::system::error_code error;
            char byte;
            pipe.receive(asio::buffer(&byte, 1), 0, error);
            return error == asio::error::would_block;
        });
    };
    test::soon([&] { return open() <= 16; });  // those that are still to be accepted look open
    _exit(int(open()));
}();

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

// Others need the service, too.
TEST(LocalServer, GivesNoUserMoreThanHisShare) {
    test::ScratchDir folder;
    test::ScratchVariable state("QZ_CLIENT_DIR", folder.path()), root("QZ_PLATFORM_ROOT", folder.path());
    const auto program = folder / "q-zandrel-client";
    std::filesystem::copy_file(platform::own_image(), program);
    Loop loop;
    LocalServer server(loop, GatePass{}, [](HostCmd) { return true; });
    server.serve_pipe("p");
    loop.poll();
    const platform::Launch launch{.program = program, .environment = platform::own_environment(), .dies_with_us = true};
    auto greedy = platform::start(launch);
    ASSERT_TRUE(greedy);
    EXPECT_TRUE(test::run_until(loop, [&] { return greedy->ended(); }));
    EXPECT_EQ(greedy->exit_code(), 16) << "connections that stay open";
}

}  // namespace
