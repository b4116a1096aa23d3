#include "remove.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "platform/errors.h"
#include "platform/registry.h"
#include "support/scratch.h"

using namespace testing;
using namespace qz;
namespace q_service {
namespace {

struct Removal : Test {
    test::ScratchDir dir;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", dir.path()};
    const platform::Path folder = dir / "programs/Q-Zandrel", program = folder / "q-service";

    std::string refusal(const platform::Path& running) {
        const auto held = hold_installation(running);
        return held ? "" : held.error().text;
    }
};

TEST_F(Removal, Is_for_the_installed_service_alone) {
    if (geteuid() != 0) GTEST_SKIP() << "only root's folders count as the machine's";
    EXPECT_THAT(refusal(program), StartsWith("ArtifactOpen (Some(2)): "));
    test::write_text(program, "service");
    test::write_text(dir / "copy/q-service", "service");
    EXPECT_EQ(refusal(dir / "copy/q-service"),
              "удаление разрешено только штатной службой из машинного каталога Q-Zandrel");

    const auto held = hold_installation(program);
    ASSERT_TRUE(held) << held.error().text;
    EXPECT_EQ(held->image, program);
    EXPECT_THAT(refusal(program), StartsWith("установка уже выполняется")) << "one removal at a time";
}

TEST_F(Removal, Trusts_no_program_that_others_could_have_changed) {
    if (geteuid() != 0) GTEST_SKIP() << "only root's folders count as the machine's";
    test::write_text(program, "service");
    test::write_text(folder / "qzandrel-admin", "window");
    std::filesystem::permissions(folder / "qzandrel-admin", std::filesystem::perms(0777));
    EXPECT_THAT(refusal(program), StartsWith("ArtifactProvenance (None): "));
    std::filesystem::permissions(folder, std::filesystem::perms(0777));
    EXPECT_THAT(refusal(program), StartsWith("небезопасный каталог установки " + folder.native()));
}

TEST_F(Removal, Ends_the_start_at_sign_in) {
    const auto key = R"(software\microsoft\windows\currentversion\run)";
    EXPECT_TRUE(delete_tray_run()) << "there is none";
    ASSERT_TRUE(platform::write_registry(key, "Q-Zandrel Client", "q-zandrel-client"));
    ASSERT_TRUE(platform::write_registry(key, "Other", "other"));
    EXPECT_TRUE(delete_tray_run());
    EXPECT_EQ(platform::read_registry(key, "Q-Zandrel Client").error().code, platform::missing);
    EXPECT_TRUE(platform::read_registry(key, "Other"));
}

TEST_F(Removal, Stays_among_the_programs_while_something_is_left) {
    const auto key = R"(Software\Microsoft\Windows\CurrentVersion\Uninstall\Q-Zandrel)";
    ASSERT_TRUE(platform::write_registry(key, "DisplayName", "Q-Zandrel"));
    EXPECT_EQ(uninstall_outcome({"one", "two"}).error().text, "one; two");
    EXPECT_TRUE(platform::read_registry(key, "DisplayName"));
    EXPECT_TRUE(uninstall_outcome({}));
    EXPECT_EQ(platform::read_registry(key, "DisplayName").error().code, platform::missing);
    EXPECT_TRUE(uninstall_outcome({}));
}

}  // namespace
}  // namespace q_service
