#include <gtest/gtest.h>

#include "desktop/shell/window_place.h"

namespace qz::desktop {
namespace {

TEST(WindowPlace, StaysWithinReach) {
    const std::vector<QRect> screens{{0, 30, 1920, 1050}, {1920, 0, 1280, 1024}};
    const struct {
        QPoint kept, place;
    } cases[]{
        {{700, 200}, {700, 200}},   {{5000, 200}, {3080, 200}},  // on a screen that has gone: at the nearest one's edge
        {{-900, -50}, {-360, 30}},                               // its title bar not under the panel
        {{100, 2000}, {100, 1032}}, {{1700, 100}, {1700, 100}},  // on two screens
    };
    for (const auto& [kept, place] : cases)
        EXPECT_EQ(within_reach({kept, QSize(480, 724)}, screens), place) << kept.x();
}

}  // namespace
}  // namespace qz::desktop
