// What the person copies at one PC of a session can be pasted at the other.
#include "host/sessions/clipboard.h"

#include "support/display.h"
#include "support/session.h"

namespace qz::host {
namespace {

// The program in which somebody there copies and pastes.
struct Person {
    platform::Clipboard clipboard;

    void copy(const platform::ClipboardContent& content) {
        EXPECT_EQ(clipboard.write(content, clipboard.change(), [] { return true; }), platform::Clipboard::Write::done);
    }
};

struct ClipboardSession : testing::Test {
    test::ScratchDir machine;
    test::ScratchVariable root{"QZ_PLATFORM_ROOT", machine.path()};
    Loop loop;
    Pool pool;
    // Everybody finds the display that was there when he came.
    test::Display near_display{64, 64};
    test::Workplace specialist{loop, pool, "111111111"};
    Person here;
    test::Display far_display{64, 64};
    test::Workplace pc{loop, pool, "222222222"};
    Person there;

    // Nobody copies anything for a while.
    bool stays_quiet() {
        const auto changes = std::pair(here.clipboard.change(), there.clipboard.change());
        for (int i = 0; i < 40; ++i) {
            advance_clock(50ms);
            wake_timers(loop);
            loop.restart();
            loop.run_for(10ms);  // the clipboards' threads need real time
        }
        return changes == std::pair(here.clipboard.change(), there.clipboard.change());
    }
};

TEST_F(ClipboardSession, WhatIsCopiedAtOneEndIsPastedAtTheOther) {
    const auto until = [&](const auto& done) { return test::run_until(loop, done); };
    test::connect(specialist, pc);
    constexpr std::size_t any = 1 << 30;

    here.copy({.text = "от специалиста"});
    ASSERT_TRUE(until([&] { return there.clipboard.text(any) == "от специалиста"; }));
    EXPECT_TRUE(stays_quiet());
    std::string long_text;
    while (long_text.size() < 300'000) long_text += fmt::format("строка {}\n", long_text.size());
    there.copy({.text = long_text});
    long_text.pop_back();
    ASSERT_TRUE(until([&] { return here.clipboard.text(any) == long_text; }));
    EXPECT_TRUE(stays_quiet());

    // 200 x 100 pixels of many colours, the way image programs copy
    Bytes bmp{'B', 'M'};
    append_le(bmp, 54 + 80'000u);
    append_le(bmp, 0u);
    append_le(bmp, 54u);
    for (const auto field : {40u, 200u, 100u, 1u | 32 << 16, 0u, 0u, 0u, 0u, 0u, 0u}) append_le(bmp, field);
    for (std::uint32_t i = 0; i < 20'000; ++i) append_le(bmp, i * 2654435761u | 0xff000000);
    there.copy({.bmp = bmp});
    ASSERT_TRUE(until([&] { return here.clipboard.bmp(any) == bmp; }));
    EXPECT_TRUE(stays_quiet());
    // The same picture as other programs copy it
    const auto png = here.clipboard.png(any);
    ASSERT_TRUE(png);
    here.copy({.png = *png});
    ASSERT_TRUE(until([&] { return there.clipboard.png(any) == png; }));
    EXPECT_TRUE(stays_quiet());
}

}  // namespace
}  // namespace qz::host
