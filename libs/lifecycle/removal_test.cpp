#include "lifecycle/removal.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "support/scratch.h"

using namespace testing;
namespace qz::lifecycle {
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
    EXPECT_THAT(refusal(program), StartsWith("установка уже выполняется")) << "one removal at a time";
}

TEST_F(Removal, Trusts_no_program_that_others_could_have_changed) {
    if (geteuid() != 0) GTEST_SKIP() << "only root's folders count as the machine's";
    test::write_text(program, "service");
    test::write_text(folder / "qzandrel-admin", "window");
    std::filesystem::permissions(folder / "qzandrel-admin", std::filesystem::perms(0777));
    EXPECT_THAT(refusal(program), StartsWith((folder / "qzandrel-admin").native() + ": ArtifactProvenance (None): "));
    std::filesystem::remove(folder / "qzandrel-admin");
    std::filesystem::create_hard_link(program, dir / "second name");
    EXPECT_EQ(refusal(program), "") << "a stranger's second name for it forbids nothing";
    std::filesystem::permissions(folder, std::filesystem::perms(0777));
    EXPECT_THAT(refusal(program), StartsWith("небезопасный каталог установки " + folder.native()));
}

}  // namespace
}  // namespace qz::lifecycle
