#include <gtest/gtest.h>

#include "desktop/shell/window_place.h"

namespace qz::desktop {
namespace {

TEST(WindowPlace, IsWhollyOnAScreen) {
    const std::vector<QRect> screens{{0, 30, 1920, 1050}, {1920, 0, 1024, 600}};
    const QSize usual(480, 724);
    const struct {
        QPoint kept;
        QRect place;
    } cases[]{
        {{700, 200}, {{700, 200}, usual}},
        {{-900, -50}, {{0, 30}, usual}},
        {{100, 2000}, {{100, 356}, usual}},
        {{5000, 200}, {2464, 0, 480, 600}},  // on a screen that has gone: on the nearest one, which is low
    };
    for (const auto& [kept, place] : cases) EXPECT_EQ(within({kept, usual}, screens), place) << kept.x();
}

}  // namespace
}  // namespace qz::desktop
