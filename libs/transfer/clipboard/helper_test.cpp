// The clipboard helper is this program once more, so it has a main of its own here.
#include "transfer/clipboard/helper.h"

#include <gmock/gmock.h>

#include "platform/sessions.h"
#include "support/display.h"
#include "support/scratch.h"

int main(int count, char** words) {
    if (count > 2 && std::string_view(words[1]) == "--clipboard") {
        qz::clip::helper_main(words[2]);
        return 0;
    }
    testing::InitGoogleMock(&count, words);
    return RUN_ALL_TESTS();
}

namespace qz::clip {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Optional;

// A service, which has no clipboard of its own, and the display of the person at the PC.
struct HelperTest : testing::Test {
    test::ScratchDir folder;
    test::ScratchVariable places{"QZ_PLATFORM_ROOT", folder.path()}, state{"QZ_CLIENT_DIR", folder.path()},
        service{"QZ_SESSION", "0"};
    test::Display display{64, 64};
    platform::Clipboard person;
    Worker worker{clipboard_access()};

    Output run(Command command, const Grant& grant) {
        worker.start(std::move(command), grant);
        for (;; std::this_thread::sleep_for(1ms))
            if (auto output = worker.take_output()) return std::move(*output);
    }
    Output run(Command command) { return run(std::move(command), *Grant::make(7s)); }
    void copy(const platform::ClipboardContent& content) {
        EXPECT_EQ(person.write(content, person.change(), [] { return true; }), platform::Clipboard::Write::done);
    }
    std::optional<platform::Process> helper() const {
        for (const auto& process : platform::processes())
            if (process.parent == std::uint32_t(getpid()) && process.name.starts_with("qz_transfer"))
                return *platform::Process::hold(process.id);
        return {};
    }
};

TEST_F(HelperTest, WorksWithTheClipboardOfThePersonAtThePc) {
    copy({.text = "old"});
    EXPECT_FALSE(std::get<Found>(run(Read{})).copied) << "nobody knows since when it has been there";
    EXPECT_TRUE(std::holds_alternative<Found>(run(Apply{Text{"от специалиста", true}})));
    EXPECT_EQ(person.text(100), "от специалиста");
    EXPECT_TRUE(person.secret());

    const auto first = folder / "a b", second = folder / "б";
    test::write_text(first, "1");
    test::write_text(second, "2");
    EXPECT_TRUE(std::holds_alternative<Found>(run(Apply{Files{{first, second}}})));
    EXPECT_THAT(person.files(1000), Optional(ElementsAre(first, second)));
    EXPECT_TRUE(std::holds_alternative<NoNews>(run(Read{}))) << "nobody has copied since";

    const auto find = [&] {
        auto found = std::get<Found>(run(Read{}));
        EXPECT_TRUE(found.copied);
        return std::move(*found.content);
    };
    copy({.text = "\tabc\n", .png = {1}});
    EXPECT_EQ(std::get<Text>(find()).text, "\tabc\n") << "the first cell of a table may be empty";
    EXPECT_TRUE(std::holds_alternative<NoNews>(run(Read{})));

    copy({.files = {second, folder.path(), folder / "missing", first}});
    const auto copied = std::get<Files>(find());
    EXPECT_THAT(copied.paths, ElementsAre(second, first));
    EXPECT_TRUE(copied.folders);
    copy({.files = {first, second}});
    EXPECT_EQ(std::get<Files>(find()).state, copied.state);
    std::filesystem::last_write_time(first, std::filesystem::file_time_type::clock::now() + 1s);
    copy({.files = {first, second}});
    EXPECT_NE(std::get<Files>(find()).state, copied.state);
    copy({.files = {folder.path()}});
    EXPECT_TRUE(std::get<Files>(find()).folders);
}

TEST_F(HelperTest, IsReplacedWhenItEndsAndGoesWhenItHasNothingToDo) {
    copy({.text = "abc"});
    EXPECT_TRUE(std::holds_alternative<Found>(run(Read{})));
    auto process = helper();
    ASSERT_TRUE(process);
    (void)process->kill();
    process->wait(5s);
    EXPECT_EQ(run(Read{}).index(), 0u) << "that is noticed now";
    EXPECT_EQ(run(Read{}).index(), 0u) << "and not tried again at once";
    advance_clock(6s);
    EXPECT_FALSE(std::get<Found>(run(Read{})).copied);

    process = helper();
    ASSERT_TRUE(process);
    EXPECT_TRUE(process->wait(10s)) << "it was idle for two seconds";
    EXPECT_EQ(person.text(100), "abc");
}

TEST_F(HelperTest, WritesNothingThatIsNoLongerWanted) {
    copy({.text = "theirs"});
    const auto grant = *Grant::make(7s);
    // What the helper looks at right before it writes.
    const SharedGrant seen(grant.cancel->share(geteuid()), to_millis(grant.deadline));
    {
        const test::ScratchVariable in_session("QZ_SESSION", "1");
        EXPECT_TRUE(seen.valid());
        grant.cancel->set();
        EXPECT_FALSE(seen.valid());
        const SharedGrant late(Grant::make(7s)->cancel->share(geteuid()), to_millis(Clock::now()));
        EXPECT_FALSE(late.valid());
    }
    EXPECT_EQ(run(Apply{Text{"ours"}}, grant).index(), 0u);
    auto elsewhere = *Grant::make(7s);
    elsewhere.session = 2;
    EXPECT_EQ(run(Apply{Text{"ours"}}, elsewhere).index(), 0u);
    for (const auto& refused : {Value(Text{""}), Value(Text{std::string("a\0b", 3)}), Value(Files{}),
                                Value(Image{Bytes(40)}), Value(Text{std::string(max_text + 1, 'a')})})
        EXPECT_EQ(run(Apply{refused}).index(), 0u);
    EXPECT_EQ(person.text(100), "theirs");
}

}  // namespace
}  // namespace qz::clip
