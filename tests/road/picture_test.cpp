// What the specialist sees of fine detail.
#include "support/road.h"

using namespace qz;

namespace {

// How far lines one pixel wide are from their colours on the other screen: the mean over all channels.
int distance_of_lines(std::optional<std::string> full_chroma) {
    const test::ScratchVariable chosen("QZ_CHROMA444", std::move(full_chroma));
    test::TwoServices pcs;
    const auto screen = pcs.pc.visit();
    const auto window = screen->window(0, 0, 800, 600, 0xffffff);
    const auto colour_at = [](std::uint32_t x) { return x % 8 ? 0xd02020u : 0x2020d0u; };
    for (std::uint32_t x = 0; x < 800; x += 4) screen->fill(int(x), 0, 1, 600, colour_at(x), window);
    pcs.connect();
    int nearest = 255;
    for (const auto end = Clock::now() + 10s; Clock::now() < end && nearest >= 6;) {  // they get sharper for a while
        const auto picture = pcs.admin->wait_picture();
        if (!picture || picture->width != 800) continue;
        int sum = 0;
        for (std::uint32_t x = 0; x < 800; x += 4) {
            const auto seen = load_le<std::uint32_t>(picture->pixels->data() + 4 * (300 * 800 + x));
            for (const int shift : {0, 8, 16})
                sum += std::abs(int(seen >> shift & 255) - int(colour_at(x) >> shift & 255));
        }
        nearest = std::min(nearest, sum / (800 / 4 * 3));
    }
    return nearest;
}

TEST(Picture, FullChromaKeepsTheColourOfThinLines) {
    EXPECT_LT(distance_of_lines("1"), 6);
    EXPECT_GT(distance_of_lines({}), 20);  // or the test shows nothing
}

// Whether a picture of this size and colour comes.
bool comes(test::Window& admin, std::uint32_t width, std::uint32_t height, std::uint32_t colour) {
    return test::soon([&] {
        const auto picture = admin.wait_picture(1s);
        return picture && picture->width == width && picture->height == height && test::sees(admin, colour, 1s);
    });
}

TEST(Picture, FollowsMonitorsOfAnySizeThatChangeIt) {
    constexpr std::uint32_t red = 0xd02020, blue = 0x2020d0;
    test::TwoServices pcs(test::Road::lan, 2560, 1600);
    const auto screen = pcs.pc.visit();
    const auto change = [&](std::initializer_list<std::string> steps) {
        for (const auto& step : steps)
            EXPECT_EQ(std::system(("DISPLAY=" + pcs.pc.display() + " xrandr " + step).c_str()), 0) << step;
    };
    const auto window = screen->window(0, 0, 2560, 1600, red);
    screen->fill(1600, 0, 960, 1600, blue, window);
    change({"--setmonitor left 1600/400x1200/300+0+0 screen", "--setmonitor right 960/200x1600/300+1600+0 none"});
    pcs.connect();
    EXPECT_TRUE(comes(*pcs.admin, 1600, 1200, red));
    pcs.admin->send(command::PickMonitor{1});
    EXPECT_TRUE(comes(*pcs.admin, 960, 1600, blue));
    change({"--delmonitor right", "--setmonitor right 640/200x900/300+1600+0 none"});
    EXPECT_TRUE(comes(*pcs.admin, 640, 900, blue));
    change({"--delmonitor right", "--delmonitor left", "--newmode small 60 1280 1290 1300 1310 720 721 722 723",
            "--addmode screen small", "--output screen --mode small"});
    EXPECT_TRUE(comes(*pcs.admin, 1280, 720, red));
}

TEST(Picture, EveryShapeOfThePointerComesOverABadRoad) {
    test::TwoServices pcs(test::Road::direct);
    const auto screen = pcs.pc.visit();
    const auto window = screen->window(0, 0, 800, 600, 0xffffff);
    pcs.servers().tell("lose 0.05");
    pcs.connect();
    const auto font = xcb_generate_id(*screen);
    xcb_open_font(*screen, font, 6, "cursor");
    while (pcs.admin->wait<event::CursorShape>([](auto&) { return true; }, 1s)) {
    }
    for (std::uint16_t shape = 0; shape < 40; shape += 2) {
        const std::uint32_t cursor = xcb_generate_id(*screen);
        xcb_create_glyph_cursor(*screen, cursor, font, font, shape, shape + 1, 0, 0, 0, 65535, 65535, 65535);
        xcb_change_window_attributes(*screen, window, XCB_CW_CURSOR, &cursor);
        screen->settle();
        EXPECT_TRUE(pcs.admin->wait<event::CursorShape>([](auto&) { return true; }, 3s)) << shape;
    }
}

}  // namespace
