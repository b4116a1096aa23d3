#include "display/capture.h"

#include <gmock/gmock.h>

#include "support/display.h"

namespace qz::platform {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

std::uint32_t colour(const Picture& picture, int x, int y) {
    return load_le<std::uint32_t>(picture.pixels.get() + (std::size_t(y) * picture.width + x) * 4) & 0xffffff;
}

TEST(ScreenWatch, SeesWhatChangedAndReadsOnlyThat) {
    test::Display display(800, 600);
    test::Visitor painter;
    painter.fill(0, 0, 800, 600, 0x102030);
    auto watch = *ScreenWatch::open({100, 50, 400, 300});
    EXPECT_THAT(*watch->changes(0ms), ElementsAre(Rect{0, 0, 400, 300}));
    auto first = *watch->picture();
    EXPECT_EQ(colour(first, 399, 299), 0x102030u);
    EXPECT_THAT(*watch->changes(5ms), IsEmpty());

    painter.fill(90, 150, 30, 10, 0xff0000);  // half of it outside the area
    painter.fill(0, 0, 50, 40, 0x00ff00);     // all of it
    EXPECT_THAT(*watch->changes(1s), ElementsAre(Rect{0, 100, 20, 10}));
    auto second = *watch->picture();
    EXPECT_EQ(colour(second, 19, 109), 0xff0000u);
    EXPECT_EQ(colour(second, 20, 109), 0x102030u);
    EXPECT_EQ(colour(first, 19, 109), 0x102030u) << "a picture that somebody holds must not change";

    // The first picture's memory comes back, with everything that happened meanwhile.
    auto* memory = first.pixels.get();
    first = {};
    painter.fill(100, 340, 400, 10, 0x0000ff);
    ASSERT_THAT(*watch->changes(1s), ElementsAre(Rect{0, 290, 400, 10}));
    auto third = *watch->picture();
    EXPECT_EQ(third.pixels.get(), memory);
    EXPECT_EQ(colour(third, 0, 299), 0x0000ffu);
    EXPECT_EQ(colour(third, 19, 109), 0xff0000u);
}

TEST(ScreenWatch, FailsWhenTheDisplayGoesAndWorksOnTheNextOne) {
    auto display = std::make_unique<test::Display>(320, 200);
    auto watch = *ScreenWatch::open({0, 0, 320, 200});
    watch->changes(0ms).value();
    display->stop();
    EXPECT_FALSE(watch->changes(1s));
    EXPECT_FALSE(watch->picture());
    EXPECT_FALSE(ScreenWatch::open({0, 0, 320, 200}));
    EXPECT_FALSE(read_screen({0, 0, 320, 200}));
    EXPECT_THAT(monitors(), IsEmpty());

    display = nullptr;
    display = std::make_unique<test::Display>(640, 480);
    EXPECT_THAT(monitors(), ElementsAre(testing::Field(&Monitor::area, Rect{0, 0, 640, 480})));
    EXPECT_TRUE(ScreenWatch::open({0, 0, 640, 480}));
    EXPECT_FALSE(ScreenWatch::open({0, 0, 641, 480}));
    test::Visitor().fill(0, 0, 640, 480, 0xabcdef);
    EXPECT_EQ(colour(*read_screen({600, 400, 40, 80}), 39, 79), 0xabcdefu);
}

TEST(ScreenWatch, ReadsScreensOfOtherDepths) {
    const struct {
        int depth;
        std::uint32_t drawn, seen;
    } cases[] = {{16, 0xf81f, 0xff00ff}, {16, 0x8410, 0x848284}, {30, 0x3ff << 20 | 0x200 << 10, 0xff8000}};
    for (const auto& [depth, drawn, seen] : cases) {
        SCOPED_TRACE(depth);
        test::Display display(321, 200, "SECURITY", depth);
        test::Visitor().fill(300, 100, 20, 50, drawn);
        const Rect area{1, 100, 319, 60};  // an odd number of pixels in a row
        const auto watch = *ScreenWatch::open(area);
        for (const auto& picture : {read_screen(area), watch->picture()}) {
            ASSERT_TRUE(picture);
            EXPECT_EQ(colour(*picture, 318, 49), seen);
            EXPECT_EQ(colour(*picture, 298, 0), 0u);
            EXPECT_EQ(colour(*picture, 318, 50), 0u);
        }
    }
}

}  // namespace
}  // namespace qz::platform
