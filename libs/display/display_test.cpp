#include "display/display.h"

#include <gtest/gtest.h>
#include <xcb/shape.h>

#include "support/display.h"

namespace qz::platform {
namespace {

TEST(Display, APartOfAWindowIsSeenOnAMonitorAndUncovered) {
    test::Display display(800, 600);
    test::Visitor program, other;
    const auto window = program.window(600, 100, 400, 300, 0xffffff);
    EXPECT_TRUE(in_view(window, {10, 10, 100, 40}));
    EXPECT_FALSE(in_view(window, {250, 10, 100, 40})) << "beyond the edge of the screen";
    other.window(600, 100, 100, 100, 0);
    EXPECT_FALSE(in_view(window, {10, 10, 100, 40}));
    EXPECT_TRUE(in_view(window, {10, 150, 100, 40}));

    const auto drawing = other.window(0, 0, 800, 600, 0);
    const xcb_rectangle_t line{0, 400, 800, 5};
    xcb_shape_rectangles(other, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING, 0, drawing, 0, 0, 1, &line);
    other.settle();
    EXPECT_TRUE(in_view(window, {10, 150, 100, 40}));
}

}  // namespace
}  // namespace qz::platform
