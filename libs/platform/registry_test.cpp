#include "platform/registry.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/errors.h"
#include "platform/firewall.h"
#include "platform/locks.h"
#include "support/scratch.h"

using namespace testing;
namespace qz::platform {
namespace {

struct Registry : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()};
};

TEST_F(Registry, Is_held_up_by_nobody_who_can_only_look_at_it) {
    ASSERT_TRUE(write_registry("Software", "number", 1u));
    const Handle folder(open(records().c_str(), O_RDONLY)), file(open((records() / "registry.json").c_str(), O_RDONLY));
    ASSERT_TRUE(lock_open(folder.get()));
    ASSERT_TRUE(lock_open(file.get()));
    EXPECT_TRUE(write_registry("Software", "number", 2u));
}

TEST_F(Registry, Keeps_types_and_tells_what_is_missing) {
    EXPECT_EQ(read_registry("Software\\Run", "Q").error().code, missing);
    EXPECT_TRUE(write_registry("Software\\Run", "Q", "1"));
    EXPECT_TRUE(write_registry("software\\run", "number", 3u));
    EXPECT_TRUE(write_registry("Software\\Run", "list", std::vector<std::string>{"a", "b"}));
    EXPECT_EQ(read_registry("SOFTWARE\\RUN", "q"), RegistryValue("1"));
    EXPECT_EQ(read_registry("Software\\Run", "Number"), RegistryValue(3u));
    EXPECT_EQ(read_registry("Software\\Run", "list"), RegistryValue(std::vector<std::string>{"a", "b"}));
    EXPECT_TRUE(remove_registry_key("Software\\Run"));
    EXPECT_EQ(remove_registry_key("Software\\Run").error().code, missing);
}

TEST_F(Registry, Processes_that_change_it_together_lose_nothing) {
    for (int writer = 0; writer < 6; ++writer)
        if (fork() == 0) {
            for (int i = 0; i < 10; ++i) (void)write_registry("Key", std::to_string(10 * writer + i), 1u);
            _exit(0);
        }
    while (wait(nullptr) > 0) {
    }
    for (int i = 0; i < 60; ++i) EXPECT_TRUE(read_registry("Key", std::to_string(i)));
}

TEST_F(Registry, The_firewall_is_only_written_down) {
    EXPECT_TRUE(allow_incoming("Q-Zandrel LAN", "/opt/q-service"));
    EXPECT_TRUE(read_registry("Firewall", "Q-Zandrel LAN"));
    EXPECT_TRUE(forget_incoming());
    EXPECT_FALSE(read_registry("Firewall", "Q-Zandrel LAN"));
}

}  // namespace
}  // namespace qz::platform
