#include <gtest/gtest.h>
#include <unistd.h>

#include "desktop/profile/autorun.h"
#include "desktop/profile/folder.h"
#include "platform/places.h"
#include "support/scratch.h"

using namespace qz::test;
namespace qz::desktop {
namespace {

// A person of his own, who has never used the program.
struct Person : testing::Test {
    const ScratchDir folder;
    const ScratchVariable pc{"QZ_PLATFORM_ROOT", folder / "pc"}, data{"LOCALAPPDATA", folder / "data"},
        config{"XDG_CONFIG_HOME", folder / "config"}, trial{"QZ_CLIENT_DIR", std::nullopt};
    const std::filesystem::path entry = folder / "config/autostart/q-zandrel-tray.desktop",
                                for_all = folder / "pc/system/etc/xdg/autostart/q-zandrel-tray.desktop";
};

TEST_F(Person, StartsWithTheSessionWhenHeWants) {
    EXPECT_FALSE(autorun_on());
    ASSERT_TRUE(set_autorun(true));
    EXPECT_TRUE(autorun_on());
    EXPECT_EQ(read_text(entry), "[Desktop Entry]\nType=Application\nName=Q-Zandrel\nExec=\"" +
                                    platform::own_image().native() + "\" --tray\nNoDisplay=true\n");
    ASSERT_TRUE(set_autorun(false));
    EXPECT_FALSE(autorun_on());
    EXPECT_FALSE(std::filesystem::exists(entry));
}

TEST_F(Person, RefusesWhatThePcStartsForEverybody) {
    write_text(for_all, "[Desktop Entry]\nExec=/opt/Q-Zandrel/q-zandrel-client --tray\n");
    EXPECT_TRUE(autorun_on());
    ASSERT_TRUE(set_autorun(false));
    EXPECT_FALSE(autorun_on());
    EXPECT_EQ(read_text(entry), "[Desktop Entry]\nType=Application\nHidden=true\n");  // the desktop reads only this
    renew_autorun();
    EXPECT_FALSE(autorun_on());
    ASSERT_TRUE(set_autorun(true));
    EXPECT_TRUE(autorun_on());
}

TEST_F(Person, KeepsWhatHeSetInHisDesktopsOwnTool) {
    ASSERT_TRUE(set_autorun(true));
    const auto switched_off = read_text(entry) + "X-GNOME-Autostart-enabled=false\n";
    write_text(entry, switched_off);
    renew_autorun();
    EXPECT_FALSE(autorun_on());
    EXPECT_EQ(read_text(entry), switched_off);
    ASSERT_TRUE(set_autorun(true));
    EXPECT_TRUE(autorun_on());
}

TEST_F(Person, HearsWhenNothingChanged) {
    write_text(folder / "config/autostart", "in the way");
    EXPECT_FALSE(set_autorun(true));
    EXPECT_FALSE(autorun_on());
}

TEST_F(Person, FindsTheFilesOfAnOlderVersion) {
    const auto old = folder / "pc/data/Q-Zandrel";
    write_text(old / "theme.txt", "light");
    write_text(old / "client_geom.cfg", "1 2 480 724");
    write_text(old / "device.key", "not his");
    write_text(old / "master.hash", "another user's");
    if (geteuid() != 0 || chown((old / "master.hash").c_str(), 1234, 1234) != 0) remove(old / "master.hash");
    write_text(folder / "data/Q-Zandrel/ui/theme.txt", "dark");
    bring_older_files(own_folder());
    EXPECT_EQ(read_text(own_folder() / "theme.txt"), "dark");
    EXPECT_EQ(names_in(own_folder()), (std::set<std::string>{".legacy-migrated", "client_geom.cfg", "theme.txt"}));
    std::filesystem::remove(own_folder() / "client_geom.cfg");
    bring_older_files(own_folder());
    EXPECT_FALSE(std::filesystem::exists(own_folder() / "client_geom.cfg"));
}

}  // namespace
}  // namespace qz::desktop
