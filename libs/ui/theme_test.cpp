/*
 * Tests the theme through its public functions: what is read back from a file, how colours mix,
 * and whether the rims contrast enough in both palettes. The choice is global, so each test that
 * depends on it sets or opens it first.
 */
#include "ui/theme.h"

#include <gtest/gtest.h>

#include <cmath>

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
    // Space around the word is allowed, another case isn't: "Dark" counts as no choice.
    EXPECT_EQ(read(" dark\n"), Theme::dark);
    EXPECT_EQ(read("Dark"), Theme::system);
    EXPECT_EQ(read("light"), Theme::light);
    open_theme(file, [] {});
    EXPECT_EQ(theme(), Theme::system);
    // The folder "new" doesn't exist yet, so this also needs set_theme to make it.
    set_theme(Theme::dark);
    EXPECT_TRUE(dark_mode());
    open_theme(file, [] {});
    EXPECT_EQ(theme(), Theme::dark);
}

TEST(Theme, ColoursMixInLinearLight) {
    // Half the light of white is 188; a plain mean of the channels would give 128.
    EXPECT_NEAR(mix(Qt::white, Qt::black, 0.5).red(), 188, 1);
    const QColor none(0, 0, 0, 0), grey(226, 232, 240);
    EXPECT_EQ(mix(none, grey, 0.5), QColor(226, 232, 240, 128));  // fades in, and isn't darker on its way
    EXPECT_EQ(mix(none, grey, 2), grey);
}

TEST(Theme, RimsStandOutFromEverythingTheyLieOn) {
    // Relative luminance. It expects linear channels, hence `linear` before it.
    const auto light = [](const QColor& colour) {
        return 0.2126 * colour.redF() + 0.7152 * colour.greenF() + 0.0722 * colour.blueF();
    };
    const auto linear = [](const QColor& colour) {
        const auto channel = [](float value) {
            return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
        };
        return QColor::fromRgbF(channel(colour.redF()), channel(colour.greenF()), channel(colour.blueF()));
    };
    for (const auto theme : {Theme::light, Theme::dark}) {
        // An explicit choice, so the desktop has no say in which palette is measured.
        set_theme(theme);
        const Palette& colours = palette();
        for (const QColor& ground : {colours.window_bg, colours.surface, colours.surface_sunken, colours.control_bg}) {
            // The contrast ratio of WCAG: 0.05 is added to both, and the lighter one is divided by
            // the darker.
            const double one = light(linear(colours.rim)) + 0.05, other = light(linear(ground)) + 0.05;
            EXPECT_GE(std::max(one, other) / std::min(one, other), 3) << ground.name().toStdString();
        }
    }
}
