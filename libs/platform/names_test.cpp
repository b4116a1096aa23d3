// What processes find by name: pipes, shared memory, taken names.
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "platform/errors.h"
#include "platform/locks.h"
#include "platform/machine.h"
#include "platform/pipes.h"
#include "platform/processes.h"
#include "platform/shared_memory.h"
#include "support/scratch.h"

using namespace testing;
namespace qz::platform {
namespace {

struct Names : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()};
    Loop loop;

    // Runs `work` in another process, which then holds what it made until it is killed.
    struct Other {
        pid_t id;
        ~Other() {
            kill(id, SIGKILL);
            waitpid(id, nullptr, 0);
        }
    };
    Other elsewhere(auto work) {
        int done[2];
        EXPECT_EQ(pipe(done), 0);
        const pid_t id = fork();
        if (id == 0) {
            const auto held = work();
            (void)!write(done[1], held ? "y" : "n", 1);
            pause();
        }
        char answer = 0;
        EXPECT_EQ(read(done[0], &answer, 1), 1);
        EXPECT_EQ(answer, 'y');
        close(done[0]);
        close(done[1]);
        return {id};
    }
};

TEST_F(Names, A_pipe_joins_two_ends_that_know_each_other) {
    auto server = PipeServer::open(loop, "Q-Zandrel-Client-a/b", PipeUsers::everyone).value();
    std::string got;
    asio::co_spawn(
        loop,
        [&]() -> Task<> {
            auto pipe = (co_await server.accept()).value();
            EXPECT_EQ(peer_of(pipe)->process, std::uint32_t(getpid()));
            got.resize(5);
            co_await asio::async_read(pipe, asio::buffer(got), asio::use_awaitable);
        },
        asio::detached);
    auto client = connect_pipe(loop, "Q-Zandrel-Client-a/b").value();
    EXPECT_EQ(peer_of(client)->user, geteuid());
    asio::write(client, asio::buffer("hello", 5));
    loop.run();
    EXPECT_EQ(got, "hello");
}

TEST_F(Names, Nobody_waits_at_a_pipe_of_his_own_for_others) {
    allow_many_handles();
    const auto for_all = PipeServer::open(loop, "gate", PipeUsers::everyone).value();
    std::vector<Pipe> crowd;
    while (auto pipe = connect_pipe(loop, "gate")) crowd.push_back(std::move(*pipe));
    EXPECT_EQ(connect_pipe(loop, "gate").error().code, busy);
    const auto own = PipeServer::open_for(loop, "gate", geteuid()).value();
    EXPECT_TRUE(connect_pipe(loop, "gate"));
}

TEST_F(Names, One_process_serves_a_pipe_and_a_dead_one_leaves_it_free) {
    EXPECT_EQ(connect_pipe(loop, "gate").error().code, missing);
    {
        const auto other = elsewhere([] {
            static Loop theirs;
            return PipeServer::open(theirs, "gate", PipeUsers::administrators);
        });
        auto client = connect_pipe(loop, "gate").value();
        EXPECT_EQ(peer_of(client)->process, std::uint32_t(other.id));
        EXPECT_EQ(PipeServer::open(loop, "gate", PipeUsers::everyone).error().code, already_there);
    }
    EXPECT_EQ(connect_pipe(loop, "gate").error().code, missing);
    EXPECT_TRUE(PipeServer::open(loop, "gate", PipeUsers::administrators));
    EXPECT_EQ(connect_pipe(loop, "gate").error().code, missing) << "its server has gone";
}

TEST_F(Names, A_pipe_is_served_again_once_there_are_handles) {
#if __has_feature(address_sanitizer)
    GTEST_SKIP() << "the sanitizer needs some itself";
#endif
    auto server = PipeServer::open(loop, "gate", PipeUsers::administrators).value();
    auto client = connect_pipe(loop, "gate").value();
    std::optional<Result<Pipe>> accepted;
    asio::co_spawn(loop, [&]() -> Task<> { accepted = co_await server.accept(); }, asio::detached);
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    const int free = dup(0);
    close(free);
    const rlimit none{rlim_t(free), before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    for (int turn = 0; turn < 20; ++turn) loop.poll();
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_FALSE(accepted);
    advance_clock(1s);
    wake_timers(loop);
    loop.run();
    EXPECT_TRUE(*accepted);
}

TEST_F(Names, A_pipe_in_a_deep_folder_is_found) {
    test::ScratchVariable deep("QZ_PLATFORM_ROOT", dir / std::string(150, 'x'));
    const auto server = PipeServer::open(loop, "deep", PipeUsers::everyone);
    EXPECT_TRUE(server);
    EXPECT_TRUE(connect_pipe(loop, "deep"));
}

TEST_F(Names, Other_users_reach_only_the_pipes_meant_for_them) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can";
    chmod(dir.path().c_str(), 0755);
    const auto closed = PipeServer::open(loop, "closed", PipeUsers::administrators);
    const auto open = PipeServer::open(loop, "open", PipeUsers::everyone);
    (void)as_user(find_user(1).value(), [&]() -> Result<> {
        EXPECT_EQ(connect_pipe(loop, "closed").error().code, denied);
        EXPECT_TRUE(connect_pipe(loop, "open"));
        return {};
    });
}

TEST_F(Names, A_name_belongs_to_one_process_until_it_ends) {
    {
        const auto other = elsewhere([] { return take_name("Console-1"); });
        EXPECT_EQ(take_name("Console-1").error().code, already_there);
        EXPECT_TRUE(take_name("Console-2"));
        test::ScratchVariable session("QZ_SESSION", "4000000000");
        EXPECT_TRUE(take_name("Console-1")) << "each session has its own";
    }
    EXPECT_TRUE(take_name("Console-1"));
}

TEST_F(Names, Shared_memory_is_written_by_one_side_and_read_by_the_other) {
    const auto name = "Global\\frames-" + std::to_string(getpid());
    const auto planted =
        "/dev/shm/qz-" + std::to_string(getpid());  // anybody can put one there, and nobody writes to it
    ASSERT_EQ(mkfifo(planted.c_str(), 0666), 0);
    auto ours = SharedMemory::create(name, 100'000, 1).value();
    unlink(planted.c_str());
    EXPECT_EQ(SharedMemory::create(name, 10).error().code, exists);
    EXPECT_THAT(ours.bytes(), Each(0));
    auto theirs = SharedMemory::open(name, 100'000).value();
    EXPECT_TRUE(theirs.writable().empty());
    EXPECT_EQ(SharedMemory::open(name, 200'000).error().code, missing) << "it is shorter";
    ours.writable()[99'999] = 7;
    EXPECT_EQ(theirs.bytes()[99'999], 7);

    if (geteuid() == 0) {
        EXPECT_TRUE(as_user(find_user(1).value(), [&] { return SharedMemory::open(name, 10); }));
        EXPECT_EQ(as_user(find_user(2).value(), [&] { return SharedMemory::open(name, 10); }).error().code, denied);
    }
    {
        const auto gone = std::move(ours);
    }
    EXPECT_EQ(SharedMemory::open(name, 10).error().code, missing);
    EXPECT_EQ(theirs.bytes()[99'999], 7) << "the reader keeps what it holds";
}

}  // namespace
}  // namespace qz::platform
