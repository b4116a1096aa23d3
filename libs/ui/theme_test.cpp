#include "ui/theme.h"

#include <gtest/gtest.h>

#include "support/scratch.h"

using namespace qz::ui;

TEST(Theme, IsReadAsItWasKept) {
    qz::test::ScratchDir folder;
    const auto file = folder / "new/theme.txt";
    const auto read = [&](const char* content) {
        qz::test::write_text(folder / "theme.txt", content);
        open_theme(folder / "theme.txt", [] {});
        return theme();
    };
    EXPECT_EQ(read(" dark\n"), Theme::dark);
    EXPECT_EQ(read("Dark"), Theme::system);
    EXPECT_EQ(read("light"), Theme::light);
    open_theme(file, [] {});
    EXPECT_EQ(theme(), Theme::system);
    set_theme(Theme::dark);
    EXPECT_TRUE(dark_mode());
    open_theme(file, [] {});
    EXPECT_EQ(theme(), Theme::dark);
}

TEST(Theme, ColoursMixInLinearLight) {
    EXPECT_NEAR(mix(Qt::white, Qt::black, 0.5).red(), 188, 1);
    const QColor none(0, 0, 0, 0), grey(226, 232, 240);
    EXPECT_EQ(mix(none, grey, 0.5), QColor(226, 232, 240, 128));  // fades in, and isn't darker on its way
    EXPECT_EQ(mix(none, grey, 2), grey);
}
