// What is copied at one PC of a session can be pasted at the other.
#include <gmock/gmock.h>

#include "support/road.h"

using namespace testing;
using namespace qz;
using test::soon;

namespace {

constexpr std::size_t any_size = 1 << 30;

struct ClipboardTest : Test, test::TwoServices {
    std::unique_ptr<platform::Clipboard> there = pc.clipboard(), here = specialist.clipboard();

    void SetUp() override {
        connect();
        ASSERT_TRUE(test::text_passes(*there, *here, "from there"));
        ASSERT_TRUE(test::text_passes(*here, *there, "from here"));
    }
    // On a busy machine a program may be too slow to answer: then change() moves on, and one tries again.
    static void copy(platform::Clipboard& at, const platform::ClipboardContent& content) {
        ASSERT_TRUE(soon(
            [&] { return at.write(content, at.change(), [] { return true; }) == platform::Clipboard::Write::done; }));
    }
    static bool comes(platform::Clipboard& to, const auto& condition) {
        return soon([&] {
            to.change();
            return condition();
        });
    }
    // Nothing moves by itself, so nothing came back.
    bool quiet() const {
        const auto changes = std::pair(here->change(), there->change());
        std::this_thread::sleep_for(1200ms);
        return changes == std::pair(here->change(), there->change());
    }
};

TEST_F(ClipboardTest, TextsAndImagesGoBothWays) {
    copy(*here, {.text = "от специалиста"});
    ASSERT_TRUE(comes(*there, [&] { return there->text(any_size) == "от специалиста"; }));
    std::string text;
    while (text.size() < 300'000) text += fmt::format("\nстрока {}", text.size());
    copy(*there, {.text = text});
    ASSERT_TRUE(comes(*here, [&] { return here->text(any_size) == text; }));

    // 200 x 100 pixels of many colours, the way image programs copy
    Bytes bmp{'B', 'M'};
    append_le(bmp, 54 + 80'000u);
    append_le(bmp, 0u);
    append_le(bmp, 54u);
    for (const auto field : {40u, 200u, 100u, 1u | 32 << 16, 0u, 0u, 0u, 0u, 0u, 0u}) append_le(bmp, field);
    for (std::uint32_t i = 0; i < 20'000; ++i) append_le(bmp, i * 2654435761u | 0xff000000);
    copy(*there, {.bmp = bmp});
    ASSERT_TRUE(comes(*here, [&] { return here->bmp(any_size) == bmp; }));
    const auto png = here->png(any_size);
    ASSERT_TRUE(png);
    copy(*here, {.text = "something else"});
    ASSERT_TRUE(comes(*there, [&] { return there->text(any_size) == "something else"; }));
    copy(*here, {.png = *png});
    ASSERT_TRUE(comes(*there, [&] { return there->png(any_size) == png; }));
    EXPECT_TRUE(quiet());
}

TEST_F(ClipboardTest, FilesGoBothWays) {
    const auto passes = [](const test::Service& from, platform::Clipboard& at, platform::Clipboard& to) {
        const std::string content(50'000, 'x');
        const auto first = from.folder / "документы/отчёт 1.txt", second = from.folder / "b";
        test::write_text(first, content);
        test::write_text(second, "b");
        copy(at, {.files = {first, second}});
        std::vector<platform::Path> pasted;
        EXPECT_TRUE(comes(to, [&] { return (pasted = to.files(any_size).value_or(pasted)).size() == 2; }));
        if (pasted.size() != 2) return;
        EXPECT_EQ(pasted[0].filename(), first.filename());
        EXPECT_NE(pasted[0], first);
        EXPECT_EQ(test::read_text(pasted[0]), content);
        EXPECT_EQ(test::read_text(pasted[1]), "b");
    };
    passes(pc, *there, *here);
    EXPECT_TRUE(quiet());
    copy(*there, {.text = "something else"});
    ASSERT_TRUE(comes(*here, [&] { return here->text(any_size).has_value(); }));
    passes(specialist, *here, *there);
    EXPECT_TRUE(quiet());
}

struct OnABadRoad : Test, test::TwoServices {
    OnABadRoad() : TwoServices(test::Road::direct) {}
};

TEST_F(OnABadRoad, CopiedFilesReachBothSpecialists) {
    test::Service colleague(servers().control());
    const auto window = colleague.window(Role::Admin);
    servers().tell("lose 0.05");
    connect();
    test::enter(*window, address());

    const std::string content(200'000, 'x');
    test::write_text(pc.folder / "report", content);
    const auto there = pc.clipboard();
    for (auto* at : {&specialist, &colleague}) {
        const auto clipboard = at->clipboard();
        std::vector<platform::Path> pasted;
        EXPECT_TRUE(soon([&] {
            ClipboardTest::copy(*there, {.files = {pc.folder / "report"}});
            return soon(
                [&] {
                    pasted = clipboard->files(any_size).value_or(pasted);
                    return !pasted.empty();
                },
                5s);
        }));
        if (!pasted.empty()) EXPECT_EQ(test::read_text(pasted[0]), content);
    }
}

}  // namespace
