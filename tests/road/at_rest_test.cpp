// What the service takes of a PC at which nobody works.
#include <filesystem>
#include <fstream>
#include <thread>

#include "support/road.h"

using namespace qz;

namespace {

// How often the threads of a process and of all that it started have waited, and so were woken up again.
std::uint64_t waits(const std::string& process) {
    std::uint64_t count = 0;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/" + process + "/task")) {
        std::ifstream status(thread.path() / "status"), children(thread.path() / "children");
        std::uint64_t own = 0;
        for (std::string word; own == 0 && status >> word;)
            if (word == "voluntary_ctxt_switches:") status >> own;
        count += own;
        for (std::string child; children >> child;) count += waits(child);
    }
    return count;
}

TEST(ServiceAtRest, LeavesThePcAlone) {
#if __has_feature(thread_sanitizer)
    GTEST_SKIP() << "the sanitizer itself wakes it";
#endif
    const test::Servers servers;
    const test::Service pc(servers.control());
    ASSERT_NE(pc.number(), "");
    std::this_thread::sleep_for(4s);  // a program has just left
    const auto process = std::to_string(pc.process());
    const auto before = waits(process);
    std::this_thread::sleep_for(10s);
    EXPECT_LE(waits(process) - before, 80u) << "in 10 s";
}

}  // namespace
