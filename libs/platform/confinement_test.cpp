#include "platform/confinement.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <mutex>
#include <vector>

namespace qz::platform {
namespace {

// What a stranger would try who has taken over the process.
std::string what_works(void* lent) {
    std::string works;
    const auto attempt = [&](const char* what, long result) {
        if (result >= 0) works += std::string(what) + " ";
    };
    attempt("file", open("/", O_RDONLY));
    attempt("network", socket(AF_INET, SOCK_STREAM, 0));
    attempt("local socket", socket(AF_UNIX, SOCK_STREAM, 0));
    attempt("process", syscall(SYS_clone, SIGCHLD, 0, 0, 0, 0));
    attempt("program", execl("/proc/self/exe", "", nullptr));
    attempt("signal", kill(getppid(), 0));
    attempt("user", setuid(0));
    attempt("attributes", prctl(PR_SET_DUMPABLE, 1));
    attempt("code", long(mmap(nullptr, 4096, PROT_READ | PROT_EXEC, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)));
    attempt("memory",
            long(mmap(nullptr, 4ull << 30, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0)));
    attempt("taking memory back", madvise(lent, 4096, MADV_REMOVE));
    return works;
}

TEST(Confinement, LeavesAProcessNothingButItsLinkAndWhatItIsLent) {
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
    GTEST_SKIP() << "a sanitizer needs more";
#endif
    auto link = ConfinedLink::create(10s);
    ASSERT_TRUE(link);
    auto& [ours, theirs] = *link;
    const auto child = fork();
    if (child == 0) {
        ours = {};
        ConfinedLink service(std::move(theirs));
        std::uint8_t size;
        if (!confine_this_process() || !service.receive({&size, 1})) _exit(1);
        auto lent = service.receive_lent(size);
        if (!lent) _exit(2);
        const auto works = what_works(lent->writable().data());
        std::copy_n(works.c_str(), std::min<std::size_t>(works.size() + 1, size), lent->writable().data());
        _exit(service.send({&size, 1}) ? 0 : 3);
    }
    theirs = {};
    auto memory = LentMemory::create(200);
    ASSERT_TRUE(memory);
    std::uint8_t size = 200;
    EXPECT_TRUE(ours.send({&size, 1}, &*memory));
    EXPECT_TRUE(ours.receive({&size, 1}));
    EXPECT_STREQ(reinterpret_cast<const char*>(memory->bytes().data()), "");
    EXPECT_FALSE(ours.receive({&size, 1})) << "it has ended";
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}

// One that a stranger has taken over must not stop the others.
TEST(Confinement, LeavesOtherProcessesTheirThreads) {
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
    GTEST_SKIP() << "a sanitizer needs more";
#endif
    if (geteuid() != 0) GTEST_SKIP() << "only root can become somebody else";
    std::vector<std::pair<pid_t, ConfinedLink>> confined;
    const auto another_gets = [&](std::uint16_t wanted) {
        auto link = ConfinedLink::create(10s);
        auto& [ours, theirs] = *link;
        const auto child = fork();
        if (child == 0) {
            ours = {};
            ConfinedLink test(std::move(theirs));
            if (!confine_this_process()) _exit(1);
            pthread_attr_t small;
            pthread_attr_init(&small);
            pthread_attr_setstacksize(&small, 16 << 10);
            std::uint16_t threads = 0;
            static std::mutex held;
            held.lock();
            const auto wait = [](void*) -> void* { return held.lock(), nullptr; };
            for (pthread_t thread; threads < wanted && pthread_create(&thread, &small, wait, nullptr) == 0;) ++threads;
            test.send({reinterpret_cast<std::uint8_t*>(&threads), sizeof threads});
            std::uint8_t end;
            test.receive({&end, 1});
            _exit(0);
        }
        theirs = {};
        std::uint16_t threads = 0;
        EXPECT_TRUE(ours.receive({reinterpret_cast<std::uint8_t*>(&threads), sizeof threads}));
        confined.emplace_back(child, std::move(ours));
        return threads;
    };
    EXPECT_LT(another_gets(5000), 100);
    EXPECT_EQ(another_gets(5), 5);
    for (auto& [process, link] : confined) {
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
    }
}

}  // namespace
}  // namespace qz::platform
