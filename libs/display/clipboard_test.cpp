#include "display/clipboard.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/processes.h"
#include "support/display.h"
#include "support/scratch.h"

namespace qz::platform {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::Optional;
using Write = Clipboard::Write;

constexpr std::size_t any_size = 1 << 30;
bool always() { return true; }

struct ClipboardTest : testing::Test {
    test::Display display{64, 64};
    test::ScratchDir folder;
    Clipboard clipboard;

    // What any other program would see and do.
    std::string paste(const std::string& target) {
        run("xclip -selection clipboard -o -t '" + target + "' > '" + (folder / "pasted").string() + "' 2>/dev/null");
        return test::read_text(folder / "pasted");
    }
    void copy(const std::string& target, std::string_view content) {
        test::write_text(folder / "copied", content);
        Clipboard watch;
        const auto before = watch.change();
        run("xclip -selection clipboard -i -t '" + target + "' '" + (folder / "copied").string() + "' >/dev/null 2>&1");
        while (watch.change() == before) std::this_thread::sleep_for(1ms);  // xclip comes back a little earlier
    }
    void run(const std::string& command) { (void)!system(command.c_str()); }
    Write write(const ClipboardContent& content) {
        return clipboard.write(content, clipboard.change(), always).value();
    }
};

TEST_F(ClipboardTest, OtherProgramsPasteWhatWasWritten) {
    ASSERT_EQ(write({.text = "Привет, мир"}), Write::done);
    EXPECT_EQ(paste("UTF8_STRING"), "Привет, мир");
    EXPECT_EQ(paste("image/png"), "");
    ASSERT_EQ(write({.text = "one\r\ntwo\r\n"}), Write::done);
    EXPECT_EQ(paste("UTF8_STRING"), "one\ntwo\n");

    ASSERT_EQ(write({.files = {"/tmp/мой файл%.txt", "/b"}}), Write::done);
    const std::string first = "file:///tmp/%D0%BC%D0%BE%D0%B9%20%D1%84%D0%B0%D0%B9%D0%BB%25.txt";
    EXPECT_EQ(paste("text/uri-list"), first + "\r\nfile:///b\r\n");
    EXPECT_EQ(paste("x-special/gnome-copied-files"), "copy\n" + first + "\nfile:///b");
    EXPECT_EQ(paste("UTF8_STRING"), "");

    Bytes large(3'000'000);
    for (std::size_t i = 0; i < large.size(); ++i) large[i] = i * 2654435761u >> 24;
    ASSERT_EQ(write({.bmp = large, .png = {1, 2, 3}}), Write::done);
    EXPECT_TRUE(paste("image/bmp") == as_text(large));
    EXPECT_EQ(paste("image/png"), "\1\2\3");
}

TEST_F(ClipboardTest, ReadsWhatOtherProgramsCopy) {
    const auto nothing = clipboard.change();
    EXPECT_EQ(clipboard.text(any_size), std::nullopt);
    copy("UTF8_STRING", "копия");
    const auto first = clipboard.change();
    EXPECT_NE(first, nothing);
    EXPECT_EQ(clipboard.change(), first);
    EXPECT_THAT(clipboard.text(any_size), Optional(std::string("копия")));
    EXPECT_THAT(clipboard.text(10), Optional(std::string("копия")));
    EXPECT_EQ(clipboard.text(9), std::nullopt);
    copy("UTF8_STRING", "копия");
    EXPECT_NE(clipboard.change(), first);

    copy("text/uri-list",
         "# a comment\r\nfile:///a%20b\r\nhttp://example.org/\r\nfile://localhost/c%zz\r\nfile://other/d");
    EXPECT_THAT(clipboard.files(any_size), Optional(ElementsAre("/a b", "/c%zz")));

    std::string large(3'000'000, 'x');
    copy("image/png", large);
    EXPECT_THAT(clipboard.png(large.size()), Optional(Bytes(large.begin(), large.end())));
    EXPECT_THAT(clipboard.png(large.size() - 1), Optional(testing::IsEmpty()));
    EXPECT_EQ(clipboard.bmp(any_size), std::nullopt);
}

TEST_F(ClipboardTest, NeverOverwritesWhatSomebodyHasCopiedMeanwhile) {
    const auto seen = clipboard.change();
    copy("UTF8_STRING", "newer");
    EXPECT_EQ(clipboard.write({.text = "ours"}, seen, always).value(), Write::outdated);
    EXPECT_EQ(clipboard.write({.text = "ours"}, clipboard.change(), [] { return false; }).value(), Write::outdated);
    // The last moment at which somebody can come first.
    const auto copies = [&] { return copy("UTF8_STRING", "newest"), true; };
    EXPECT_EQ(clipboard.write({.text = "ours"}, clipboard.change(), copies).value(), Write::outdated);
    EXPECT_EQ(paste("UTF8_STRING"), "newest");
}

TEST_F(ClipboardTest, TriesAgainWhenAProgramDidNotAnswer) {
    test::Visitor program;
    const auto window = program.window(0, 0, 1, 1, 0);
    auto* atom = xcb_intern_atom_reply(program, xcb_intern_atom(program, 0, 9, "CLIPBOARD"), nullptr);
    xcb_set_selection_owner(program, window, atom->atom, XCB_CURRENT_TIME);
    free(atom);
    program.settle();

    const auto seen = clipboard.change();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(clipboard.text(any_size), std::nullopt);
    EXPECT_EQ(clipboard.png(any_size), std::nullopt);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 1900ms) << "one wait is enough";
    EXPECT_NE(clipboard.change(), seen);
}

TEST(Clipboard, FindsADisplayThatCameBack) {
    Clipboard clipboard;
    {
        test::Display display(64, 64);
        EXPECT_NE(clipboard.change(), 0u);
    }
    EXPECT_EQ(clipboard.change(), 0u);
    EXPECT_EQ(clipboard.text(any_size), std::nullopt);
    EXPECT_EQ(clipboard.write({.text = "ours"}, 0, always).value(), Write::busy);
    test::Display display(64, 64);
    EXPECT_EQ(clipboard.write({.text = "ours"}, clipboard.change(), always).value(), Write::done);
    EXPECT_THAT(clipboard.text(any_size), Optional(std::string("ours")));
}

}  // namespace
}  // namespace qz::platform
