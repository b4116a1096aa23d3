#include "screen/cursor.h"

#include <gmock/gmock.h>

#include "proto/cursor.h"
#include "support/display.h"

namespace qz::cursor {
namespace {

TEST(CursorTeller, TellsPlacesAndEachViewerTheShape) {
    test::Display display(1920, 1080);
    test::Visitor program;
    auto point = [&](int x, int y) {
        xcb_warp_pointer(program, 0, program.root(), 0, 0, 0, 0, x, y);
        program.settle();
    };
    point(1919, 0);
    const platform::Rect screen{960, 0, 960, 1080};
    Teller teller;
    auto shape = teller.packets(screen);
    ASSERT_FALSE(shape.empty());
    auto piece = *proto::unpack<proto::CursorPiece>(shape.front());
    EXPECT_EQ(std::pair(piece.x, piece.y), std::pair(std::uint16_t(65535), std::uint16_t(0)));
    EXPECT_EQ(piece.count, shape.size());
    EXPECT_GT(piece.shape, 0);
    EXPECT_THAT(teller.packets(screen), testing::IsEmpty());

    point(0, 1079);  // left of the screen that is watched
    auto place = teller.packets(screen);
    ASSERT_EQ(place.size(), 1u);
    EXPECT_EQ(place.front(), proto::pack(proto::CursorPiece{.y = 65535}));

    teller.start_over();
    EXPECT_EQ(teller.packets(screen).size(), shape.size());
}

TEST(CursorTeller, TellsALargePointerSmaller) {
    test::Display display(320, 240);
    test::Visitor program;
    auto bits = xcb_generate_id(program), cursor = xcb_generate_id(program);
    xcb_create_pixmap(program, 1, bits, program.root(), 96, 48);
    program.fill(0, 0, 96, 48, 0, bits);
    program.fill(0, 0, 48, 48, 1, bits);  // the left half
    xcb_create_cursor(program, cursor, bits, bits, 0, 65535, 0, 0, 0, 0, 90, 24);
    xcb_change_window_attributes(program, program.root(), XCB_CW_CURSOR, &cursor);
    program.settle();

    Teller teller;
    Bytes pixels;
    proto::CursorPiece piece;
    for (const auto& message : teller.packets({0, 0, 320, 240})) {
        piece = *proto::unpack<proto::CursorPiece>(message);
        append(pixels, piece.data);
    }
    EXPECT_EQ(std::tuple(piece.width, piece.height, piece.hot_x, piece.hot_y), std::tuple(64, 32, 60, 16));
    ASSERT_EQ(pixels.size(), 64u * 32 * 4);
    EXPECT_EQ(load_le<std::uint32_t>(&pixels[(31 * 64 + 31) * 4]), 0xff00ff00u);
    EXPECT_EQ(load_le<std::uint32_t>(&pixels[(31 * 64 + 32) * 4]), 0u);
}

TEST(CursorTeller, SparesTheViewersAnAnimation) {
    test::Display display(320, 240);
    test::Visitor program;
    auto font = xcb_generate_id(program);
    xcb_open_font(program, font, 6, "cursor");
    auto look = [&](std::uint16_t glyph) {
        auto cursor = xcb_generate_id(program);
        xcb_create_glyph_cursor(program, cursor, font, font, glyph, glyph + 1, 0, 0, 0, 65535, 65535, 65535);
        xcb_change_window_attributes(program, program.root(), XCB_CW_CURSOR, &cursor);
        program.settle();
    };
    const platform::Rect screen{0, 0, 320, 240};
    Teller teller;
    look(2);
    teller.packets(screen);
    advance_clock(1s);
    for (std::uint16_t glyph : {4, 2}) {
        look(glyph);
        EXPECT_FALSE(teller.packets(screen).empty()) << "a pointer that passes over a text field";
    }
    int told = 0;
    for (int frame = 0; frame < 20; ++frame, advance_clock(25ms)) {
        look(frame % 2 ? 4 : 2);
        told += !teller.packets(screen).empty();
    }
    EXPECT_THAT(told, testing::AllOf(testing::Ge(1), testing::Le(3)));
    look(6);
    advance_clock(1s);
    EXPECT_FALSE(teller.packets(screen).empty()) << "the last one counts";
}

}  // namespace
}  // namespace qz::cursor
