/*
 * Checks where line_place puts a strip beside windows on wide and narrow screens.
 */
#include "desktop/shell/watermark.h"

#include <gtest/gtest.h>

namespace qz::desktop {
namespace {

TEST(Watermark, LeavesTheButtonsOfTheWindowFree) {
    constexpr int wanted = 455;
    // The rows take its outcomes in turn: free at the right, moved to the left, cut to end at 101
    // + 186 = 287, and held at the least width, 12 + 180 = 192.
    const struct {
        QRect screen, window;
        int left, right;
    } cases[]{{{0, 0, 1920, 1080}, {720, 100, 480, 724}, 1452, 1907},
              {{0, 0, 1366, 768}, {886, 0, 480, 724}, 12, 467},
              {{0, 0, 683, 400}, {101, 0, 480, 400}, 12, 287},
              {{0, 0, 683, 400}, {0, 0, 480, 400}, 12, 192}};
    for (const auto& [screen, window, left, right] : cases) {
        const QRect place = line_place(wanted, screen, window);
        EXPECT_EQ(place.left(), left) << screen.width();
        EXPECT_EQ(place.left() + place.width(), right) << screen.width();
    }
}

}  // namespace
}  // namespace qz::desktop
