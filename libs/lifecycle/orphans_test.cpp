#include "lifecycle/orphans.h"

#include <gmock/gmock.h>

#include <thread>

#include "lifecycle/registration.h"
#include "platform/errors.h"
#include "support/scratch.h"

namespace qz::lifecycle {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Orphans : public testing::Test {
protected:
    test::ScratchDir scratch;
    test::ScratchVariable machine{"QZ_PLATFORM_ROOT", scratch.path()};
    const Path folder = scratch / "programs/Q-Zandrel";

    void enrol(std::string_view service, const std::string& program) {
        ASSERT_TRUE(platform::create_service(service, {.command = '"' + (folder / program).native() + '"'}));
    }
    std::string refusal() {
        const auto found = find_orphans(folder);
        return found ? "" : found.error().text;
    }
};

TEST_F(Orphans, AreRemovedUnderAllTheirNames) {
    EXPECT_TRUE(find_orphans(folder)->empty());
    enrol("QZandrelClient", "qzandrel-client-service");
    enrol("QService", "q-service");
    enrol("Other", "q-service");
    const auto found = find_orphans(folder);
    ASSERT_THAT(*found, ElementsAre("QService", "QZandrelClient"));
    EXPECT_TRUE(remove_orphans(*found));
    EXPECT_TRUE(find_orphans(folder)->empty());
    EXPECT_TRUE(platform::service_config("Other"));
    EXPECT_TRUE(remove_orphans(*found)) << "what is gone already needs no removal";
}

TEST_F(Orphans, AreNoneWhileAnyProgramIsThere) {
    enrol("QService", "q-service");
    enrol("QZandrelService", "qzandrel-service");
    test::write_text(folder / "qzandrel-service", "x");
    EXPECT_EQ(refusal(), "QZandrelService: образ " + (folder / "qzandrel-service").native() +
                             " на месте — регистрация не сиротская");
    std::filesystem::create_symlink("nowhere", folder / "q-service");
    EXPECT_EQ(refusal(), "установленный образ службы на месте; сиротское снятие не применяется");
}

TEST_F(Orphans, AreLookedForInARealFolderAndForOurOwnServicesOnly) {
    ASSERT_TRUE(platform::create_service("QService", {.command = "\"/opt/other/q-service\""}));
    EXPECT_EQ(refusal(), "QService: служба работает не из целевого установленного образа");
    std::filesystem::create_directories(folder.parent_path());
    std::filesystem::create_directory_symlink(scratch.path(), folder);
    EXPECT_EQ(refusal(), "каталог установки не является обычным каталогом; сиротское снятие запрещено");
}

TEST_F(Orphans, MustNotComeBack) {
    enrol("QService", "q-service");
    std::jthread later([](std::stop_token stop) {
        while (!stop.stop_requested()) {
            advance_clock(1s);
            std::this_thread::sleep_for(5ms);
        }
    });
    EXPECT_EQ(remove_orphans({}).error().text,
              "регистрация QService не подтвердила снятие; запись Uninstall сохранена");
}

}  // namespace
}  // namespace qz::lifecycle
