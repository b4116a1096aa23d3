#include "screen/capture.h"

#include <gmock/gmock.h>

#include "support/display.h"

namespace qz::picture {
namespace {

std::uint32_t colour(const Picture& picture, std::uint32_t x, std::uint32_t y) {
    return load_le<std::uint32_t>(picture.pixels.get() + (std::size_t(y) * picture.width + x) * 4) & 0xffffff;
}

auto at_most(std::uint32_t width, std::uint32_t height) {
    return [=](Size) { return Size{width, height}; };
}

// With the display's reports of changes, and without.
class CaptureRoads : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(All, CaptureRoads, testing::Values("SECURITY", "DAMAGE"));

TEST_P(CaptureRoads, GiveAPictureOnlyForAChange) {
    test::Display display(800, 600, GetParam());
    test::Visitor painter;
    painter.fill(0, 0, 800, 600, 0x204060);
    ScreenSource source;
    const Rect area{0, 0, 800, 600};
    auto first = source.next(area, at_most(400, 300)).value();
    ASSERT_TRUE(first);
    EXPECT_EQ(size_of(*first), (Size{400, 300}));
    EXPECT_EQ(colour(*first, 399, 299), 0x204060u);
    EXPECT_FALSE(*source.next(area, at_most(400, 300)));
    EXPECT_EQ(size_of(**source.next(area, at_most(200, 150))), (Size{200, 150}));

    painter.fill(100, 100, 100, 100, 0xffffff);
    auto second = source.next(area, at_most(1920, 1080)).value();
    ASSERT_TRUE(second);
    EXPECT_EQ(size_of(*second), (Size{800, 600}));
    EXPECT_EQ(colour(*second, 100, 199), 0xffffffu);
    EXPECT_EQ(colour(*second, 200, 199), 0x204060u);
    EXPECT_FALSE(*source.next(area, at_most(1920, 1080)));

    // Every second column is white: scaled, they would be grey.
    for (std::int16_t x = 1; x < 800; x += 2) painter.fill(x, 0, 1, 600, 0xffffff);
    auto odd = source.next({0, 0, 799, 599}, at_most(1920, 1080)).value();
    ASSERT_TRUE(odd);
    EXPECT_EQ(size_of(*odd), (Size{798, 598}));
    EXPECT_EQ(colour(*odd, 400, 300), 0x204060u);
    EXPECT_EQ(colour(*odd, 401, 300), 0xffffffu);

    // Another part of the screen starts anew.
    EXPECT_TRUE(*source.next({400, 0, 400, 600}, at_most(1920, 1080)));
    EXPECT_EQ(source.next({800, 0, 10, 10}, at_most(1920, 1080)).error().text, "монитор захвата отключён");
    EXPECT_TRUE(*source.next(area, at_most(1920, 1080)));
    EXPECT_EQ(source.follows(), GetParam() == std::string_view("SECURITY")) << "as soon as there is a monitor";
    display.stop();
    EXPECT_FALSE(source.next(area, at_most(1920, 1080)));
}

}  // namespace
}  // namespace qz::picture
