#include "desktop/link/installed_files.h"

#include <gtest/gtest.h>

#include "platform/service_manager.h"
#include "support/scratch.h"

using namespace qz::test;

namespace qz::desktop {
namespace {

TEST(InstalledFiles, ChangeWhenOneIsReplaced) {
    const ScratchDir pc;
    const ScratchVariable root("QZ_PLATFORM_ROOT", pc.path()), state("QZ_CLIENT_DIR", std::nullopt);
    const auto service = pc / "programs/Q-Zandrel/q-service";
    write_text(service, "one");
    ASSERT_TRUE(platform::create_service("QService", {.command = '"' + service.native() + '"'}));
    const auto files = installed_files();
    ASSERT_TRUE(files);
    EXPECT_EQ(files->size(), 5u);
    EXPECT_EQ(files->back().path, service);
    EXPECT_EQ(installed_files(), files);
    write_text(pc / "new", "two");
    std::filesystem::last_write_time(pc / "new", std::filesystem::last_write_time(service));
    std::filesystem::rename(pc / "new", service);
    EXPECT_NE(installed_files(), files);
}

}  // namespace
}  // namespace qz::desktop
