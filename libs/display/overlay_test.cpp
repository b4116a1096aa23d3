#include "display/overlay.h"

#include <gmock/gmock.h>
#include <xcb/composite.h>

#include "display/capture.h"
#include "display/input.h"
#include "support/display.h"

namespace qz::platform {
namespace {

using namespace std::chrono_literals;

Colour captured(ScreenWatch& watch, int x, int y) {
    watch.changes(100ms).value();
    auto picture = watch.picture().value();
    return load_le<std::uint32_t>(picture.pixels.get() + (std::size_t(y) * picture.width + x) * 4) & 0xffffff;
}
bool clicked(test::Visitor& program, int x, int y) {
    const InputStep press[] = {
        PointerStep{std::uint16_t(x * 65535 / 799), std::uint16_t(y * 65535 / 599), 0, 1, true},
        PointerStep{std::uint16_t(x * 65535 / 799), std::uint16_t(y * 65535 / 599), 0, 1, false}};
    inject(press);
    program.settle();
    bool got = false;
    while (auto* event = xcb_poll_for_event(program)) {
        got |= event->response_type == XCB_BUTTON_PRESS;
        free(event);
    }
    return got;
}

TEST(Overlay, CutOutWindowsShowOnlyTheirStrokesAndLetClicksThrough) {
    test::Display display(800, 600);
    test::Visitor program;
    program.window(0, 0, 800, 600, 0x0000ff, XCB_EVENT_MASK_BUTTON_PRESS);
    auto overlay = *Overlay::open();
    auto ink = overlay->make("ink");
    overlay->draw(ink, {0, 0, 800, 600}, [](Canvas& canvas) {
        const Point stroke[] = {{100, 100}, {200, 100}, {200, 200}};
        canvas.line(stroke, 5, 0x000000);
        canvas.disc({300, 300, 40, 40}, 0xff0000);
    });
    overlay->show(ink, {0, 0, 800, 600});
    EXPECT_EQ(program.pixel(150, 100), 0u);
    EXPECT_EQ(program.pixel(200, 150), 0u);
    EXPECT_EQ(program.pixel(150, 150), 0xffu);
    EXPECT_EQ(program.pixel(320, 320), 0xff0000u);
    EXPECT_EQ(program.pixel(301, 301), 0xffu);
    EXPECT_TRUE(clicked(program, 150, 100));
    overlay->hide(ink);
    EXPECT_EQ(program.pixel(150, 100), 0xffu);
}

TEST(Overlay, WaitsForTheBellWhileThereIsADisplay) {
    test::Display display(800, 600);
    auto overlay = *Overlay::open();
    Bell bell;
    bell.ring();
    EXPECT_TRUE(overlay->wait(bell, 1min));
    display.stop();
    EXPECT_FALSE(overlay->wait(bell, 1s));
}

TEST(Overlay, TextIsCutWhereItsPlaceEnds) {
    test::Display display(800, 600);
    const auto picture =
        draw_picture(300, 40, [](Canvas& canvas) {
            canvas.fill({0, 0, 300, 40}, 0x202020);
            canvas.text({100, 0, 100, 40}, "Очень длинный текст, который не поместится", {}, 0xffffff, false);
        }).value();
    int light = 0, outside = 0;
    for (int x = 0; x < 300; ++x)
        for (int y = 10; y < 30; ++y)
            if (picture.pixels.get()[(y * 300 + x) * 4] > 0x80) ++(x >= 90 && x < 210 ? light : outside);
    EXPECT_GT(light, 50);
    EXPECT_EQ(outside, 0);
}

TEST(Overlay, TheCurtainHidesTheScreenFromThePersonOnly) {
    test::Display display(800, 600);
    test::Visitor program;
    const std::uint32_t wallpaper = 0x123456;
    xcb_change_window_attributes(program, program.root(), XCB_CW_BACK_PIXEL, &wallpaper);
    xcb_clear_area(program, 0, program.root(), 0, 0, 0, 0);
    auto window = program.window(100, 100, 300, 300, 0x00ff00, XCB_EVENT_MASK_BUTTON_PRESS);
    xcb_set_input_focus(program, XCB_INPUT_FOCUS_NONE, window, XCB_CURRENT_TIME);
    program.settle();
    auto focused = [&] {
        auto* focus = xcb_get_input_focus_reply(program, xcb_get_input_focus(program), nullptr);
        auto owner = focus->focus;
        free(focus);
        return owner;
    };
    auto watch = *ScreenWatch::open({0, 0, 800, 600});
    EXPECT_EQ(captured(*watch, 200, 200), 0x00ff00u);

    auto overlay = *Overlay::open();
    keep_above_curtain(program.window(300, 0, 200, 40, 0xf0f0f0));
    ASSERT_TRUE(overlay->raise_curtain());
    EXPECT_EQ(program.pixel(200, 200), 0u);
    EXPECT_EQ(program.pixel(10, 10), 0u);
    EXPECT_EQ(program.pixel(350, 10), 0xf0f0f0u) << "the person must still be able to end the session";
    EXPECT_EQ(captured(*watch, 200, 200), 0x00ff00u);
    EXPECT_EQ(captured(*watch, 10, 10), wallpaper);
    EXPECT_EQ(captured(*watch, 350, 10), 0xf0f0f0u);
    EXPECT_FALSE(read_screen({0, 0, 800, 600}));

    EXPECT_EQ(focused(), window);

    // The specialist goes on working: he clicks, the program draws, and another one opens.
    EXPECT_TRUE(clicked(program, 200, 200));
    program.fill(0, 0, 300, 300, 0xffff00, window);
    EXPECT_EQ(captured(*watch, 200, 200), 0xffff00u);
    program.window(500, 300, 200, 200, 0x0000ff);
    EXPECT_EQ(captured(*watch, 600, 400), 0x0000ffu);
    Bell bell;
    overlay->wait(bell, 1s).value();
    EXPECT_EQ(program.pixel(600, 400), 0u);
    // Whoever starts to capture now sees the same.
    auto late = *ScreenWatch::open({500, 0, 300, 600});
    EXPECT_EQ(captured(*late, 100, 400), 0x0000ffu);
    EXPECT_EQ(captured(*late, 290, 10), wallpaper);

    overlay->drop_curtain();
    EXPECT_EQ(program.pixel(10, 10), wallpaper);
    EXPECT_EQ(focused(), window);
    program.fill(0, 0, 300, 300, 0xff00ff, window);
    EXPECT_EQ(captured(*watch, 200, 200), 0xff00ffu);
}

TEST(Overlay, TheCurtainWorksOnDisplaysOfOtherDepths) {
    const struct {
        int depth;
        std::uint32_t drawn, seen;
    } cases[] = {{16, 0xf81f, 0xff00ff}, {30, 0x3ff << 20 | 0x200 << 10, 0xff8000}};
    for (const auto& [depth, drawn, seen] : cases) {
        SCOPED_TRACE(depth);
        test::Display display(800, 600, "SECURITY", depth);
        test::Visitor program;
        const auto window = program.window(100, 100, 300, 300, drawn);
        auto watch = *ScreenWatch::open({0, 0, 800, 600});
        auto overlay = *Overlay::open();
        ASSERT_TRUE(overlay->raise_curtain());
        EXPECT_EQ(program.pixel(200, 200), 0u);
        EXPECT_EQ(captured(*watch, 200, 200), seen);
        program.fill(0, 0, 300, 300, 0, window);
        EXPECT_EQ(captured(*watch, 200, 200), 0u);
    }
}

TEST(Overlay, UnderTheCurtainLiesWhatACompositeManagerPaints) {
    test::Display display(800, 600);
    test::Visitor program;
    program.window(100, 100, 300, 300, 0x00ff00);
    auto* layer = xcb_composite_get_overlay_window_reply(
        program, xcb_composite_get_overlay_window(program, program.root()), nullptr);
    const auto painting = program.window(0, 0, 800, 600, 0xabcdef);
    xcb_reparent_window(program, painting, layer->overlay_win, 0, 0);
    free(layer);
    program.settle();
    auto watch = *ScreenWatch::open({0, 0, 800, 600});
    auto overlay = *Overlay::open();
    ASSERT_TRUE(overlay->raise_curtain());
    EXPECT_EQ(program.pixel(200, 200), 0u);
    EXPECT_EQ(captured(*watch, 200, 200), 0xabcdefu);
    program.fill(0, 0, 800, 30, 0x123456, painting);  // a panel that is no window
    EXPECT_EQ(captured(*watch, 10, 10), 0x123456u);
    EXPECT_EQ(program.pixel(10, 10), 0u);

    xcb_unmap_window(program, painting);  // the manager ends
    program.settle();
    Bell bell;
    overlay->wait(bell, 1s).value();
    EXPECT_EQ(program.pixel(200, 200), 0u);
    EXPECT_EQ(captured(*watch, 200, 200), 0x00ff00u);
}

TEST(Overlay, MarksUnderTheCurtainCoverNothingButTheirStrokes) {
    test::Display display(800, 600);
    test::Visitor program;
    auto window = program.window(0, 0, 800, 600, 0x00ff00);
    auto overlay = *Overlay::open();
    auto ink = overlay->make("ink");
    const Rect whole{0, 0, 800, 600};
    auto draw = [&](Point from, Point to) {
        overlay->draw(ink, whole, [&](Canvas& canvas) { canvas.line(std::array{from, to}, 9, 0xff0000); });
        overlay->show(ink, whole);
    };
    draw({100, 100}, {700, 500});
    ASSERT_TRUE(overlay->raise_curtain());
    auto watch = *ScreenWatch::open(whole);
    EXPECT_EQ(captured(*watch, 400, 300), 0xff0000u);
    program.fill(0, 0, 800, 600, 0x0000ff, window);
    EXPECT_EQ(captured(*watch, 400, 320), 0x0000ffu);
    EXPECT_EQ(captured(*watch, 400, 300), 0xff0000u);
    draw({100, 500}, {700, 500});
    EXPECT_EQ(captured(*watch, 400, 500), 0xff0000u);
    EXPECT_EQ(captured(*watch, 400, 300), 0x0000ffu);
}

TEST(Window, IsInViewOnWaylandWhileThePersonWorksInAProgramThatItsDisplayKnows) {
    test::Display display(800, 600);
    test::Visitor program;
    const auto window = program.window(0, 0, 400, 300, 0);
    EXPECT_TRUE(in_view(window, {100, 100, 10, 10}));
    ASSERT_EQ(std::system("xrandr --setmonitor XWAYLAND0 800/200x600/200+0+0 screen"), 0);
    EXPECT_FALSE(in_view(window, {100, 100, 10, 10})) << "a newer one may lie over it";
    xcb_change_property(program, XCB_PROP_MODE_REPLACE, program.root(), x11::shared()->atom("_NET_ACTIVE_WINDOW"),
                        XCB_ATOM_WINDOW, 32, 1, &window);
    program.settle();
    EXPECT_TRUE(in_view(window, {100, 100, 10, 10}));
}

}  // namespace
}  // namespace qz::platform
