#include "display/linux/gnome/layout.h"

#include <gtest/gtest.h>

#include "support/scratch.h"

using namespace qz;

TEST(Gnome, TellsWhichLayoutIsInUse) {
    if (!std::filesystem::exists("/usr/share/glib-2.0/schemas/org.gnome.desktop.input-sources.gschema.xml"))
        GTEST_SKIP() << "no GNOME here";
    const test::ScratchDir home;
    const test::ScratchVariable folder("XDG_CONFIG_HOME", home.path()), in_files("GSETTINGS_BACKEND", "keyfile");
    std::filesystem::create_directories(home.path() / "glib-2.0/settings");
    // The last one used has been removed since, and a keyboard has three of them at a time.
    test::write_text(home.path() / "glib-2.0/settings/keyfile",
                     "[org/gnome/desktop/input-sources]\n"
                     "sources=[('xkb', 'de'), ('xkb', 'fr'), ('xkb', 'us'), ('xkb', 'gb'), ('xkb', 'ru')]\n"
                     "mru-sources=[('xkb', 'pl'), ('xkb', 'ru'), ('xkb', 'de')]\n");
    EXPECT_EQ(platform::gnome::layout_in_use(), 1u);
}
