#include "desktop/link/settings_transfer.h"

#include <gtest/gtest.h>

namespace qz::desktop {
namespace {

TEST(SettingsOf, ComeFromTheRightsOfThePassword) {
    using File = FileSettings;
    const struct {
        std::uint32_t rights;
        File::Files files;
        File::Clipboard clipboard;
        File::Tunnels tunnels;
    } cases[]{
        {0x0f, File::Files::both, File::Clipboard::text_and_files, File::Tunnels::off},
        {0xec, File::Files::to_pc, File::Clipboard::text, File::Tunnels::this_pc},
        {0x194, File::Files::from_pc, File::Clipboard::off, File::Tunnels::this_pc_and_network},
        {0x34, File::Files::none, File::Clipboard::off, File::Tunnels::off},
    };
    for (const auto& test : cases) {
        const auto settings = settings_of({.password_rights = test.rights}, true);
        EXPECT_EQ(settings.file_direction, test.files) << test.rights;
        EXPECT_EQ(settings.clipboard, test.clipboard) << test.rights;
        EXPECT_EQ(settings.tunnel, test.tunnels) << test.rights;
    }
    EXPECT_EQ(settings_of({.file_limit = 5 << 20}, true).file_limit_mb, 0);
}

TEST(CommandsFor, LeaveRightsAloneThatNoFileKnows) {
    const FileSettings settings{.clipboard = FileSettings::Clipboard::off};
    const auto commands = commands_for(settings, {.password_rights = 0x240f});  // with terminal and without sound
    ASSERT_TRUE(commands);
    ASSERT_EQ(commands->size(), 2u);
    EXPECT_EQ(std::get<command::SetPasswordRights>(commands->at(0)).mask, 0x2407u);
    EXPECT_EQ(std::get<command::SetFilePolicy>(commands->at(1)).direction, 0);
    EXPECT_EQ(std::get<command::SetFilePolicy>(commands->at(1)).clipboard, 0);
}

// The service would allow everything then.
TEST(CommandsFor, RefuseToTakeTheLastRight) {
    const FileSettings settings{.password_rights = {{false, false}}};
    EXPECT_EQ(commands_for(settings, {.password_rights = 3}).error().text, no_right_left);
    EXPECT_TRUE(commands_for(settings, {.password_rights = 7}));
}

}  // namespace
}  // namespace qz::desktop
