#include "display/cursor.h"

#include <gmock/gmock.h>

#include "support/display.h"

namespace qz::platform {
namespace {

// A 16 x 16 shape: a red square of 8 x 8 in the corner, the rest shows what lies below.
xcb_cursor_t red_square(test::Visitor& program) {
    auto source = xcb_generate_id(program), mask = xcb_generate_id(program);
    for (auto bits : {source, mask}) {
        xcb_create_pixmap(program, 1, bits, program.root(), 16, 16);
        program.fill(0, 0, 16, 16, 0, bits);
        program.fill(0, 0, 8, 8, 1, bits);
    }
    auto cursor = xcb_generate_id(program);
    xcb_create_cursor(program, cursor, source, mask, 65535, 0, 0, 0, 0, 0, 3, 5);
    return cursor;
}

TEST(CursorWatch, TellsPlaceAndShape) {
    test::Display display;
    test::Visitor program;
    CursorWatch watch;
    xcb_warp_pointer(program, 0, program.root(), 0, 0, 0, 0, 300, 200);
    program.settle();
    auto before = *watch.pointer();
    EXPECT_EQ(std::pair(before.x, before.y), std::pair(300, 200));
    EXPECT_EQ(watch.pointer()->shape, before.shape);

    auto cursor = red_square(program);
    xcb_change_window_attributes(program, program.root(), XCB_CW_CURSOR, &cursor);
    program.settle();
    EXPECT_NE(watch.pointer()->shape, before.shape);
    auto shape = *watch.shape();
    EXPECT_EQ(std::tuple(shape.width, shape.height, shape.hot_x, shape.hot_y), std::tuple(16, 16, 3, 5));
    ASSERT_EQ(shape.pixels.size(), 16u * 16 * 4);
    EXPECT_EQ(load_le<std::uint32_t>(&shape.pixels[(7 * 16 + 7) * 4]), 0xffff0000u);
    EXPECT_EQ(load_le<std::uint32_t>(&shape.pixels[(7 * 16 + 8) * 4]), 0u);
    display.stop();
    watch.pointer();
    EXPECT_FALSE(watch.pointer());
}

}  // namespace
}  // namespace qz::platform
