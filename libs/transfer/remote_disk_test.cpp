#include "transfer/remote_disk.h"

#include <gmock/gmock.h>

#include "transfer/test_peers.h"

namespace qz::transfer {
namespace {

using namespace test_peers;
using namespace proto::disk;
using namespace std::string_literals;
namespace fs = std::filesystem;

struct RemoteDisk : test::PersonHere, testing::Test {
    test::ScratchDir scratch;
    Seen seen;
    Terms terms{.files = true, .size = 1 << 20};
    Intake intake{at_once, seen.report(), [&] { return terms; }, scratch / "incoming"};
    Listing listing;
    std::string answer;
    bool uploading = false;
    DiskServer disk{intake,
                    {[&](ByteView payload) {
                         auto message = *proto::unpack<proto::DiskMsg>(payload);
                         if (auto* page = std::get_if<Page>(&message)) {
                             auto whole = listing.add(std::move(*page));
                             if (!whole) return true;
                             for (const auto& row : whole->rows) answer += row.name + (row.dir ? "/ " : " ");
                         }
                         if (const auto* failure = std::get_if<Fail>(&message))
                             answer += answer.empty() ? failure->text : "(" + failure->text + ")";
                         if (std::holds_alternative<Deny>(message)) answer = "deny";
                         return true;
                     },
                     [] { return 100; }},
                    [&] { return uploading; }};

    std::string there(const std::string& name) { return to_peer_path(scratch / name); }
    // The names of the listing that comes back, or why there is none.
    std::string ask(const auto& message) {
        answer.clear();
        disk.on(message);
        do disk.step();
        while (disk.busy());
        return answer;
    }
};

TEST_F(RemoteDisk, ListsFoldersFirst) {
    EXPECT_EQ(ask(Ask{""}), "C:\\/ ");
    fs::create_directories(scratch / "Work/Яблоко");
    for (const auto* name : {"Work/b.txt", "Work/A.txt", "Work/\xe9"}) test::write_text(scratch / name, "x");
    fs::create_directory_symlink("/", scratch / "Work/link");
    EXPECT_EQ(ask(Ask{there("Work")}), "Яблоко/ A.txt b.txt link \uFFFD ");

    std::string first;
    for (int i = 0; i < 500; ++i) {
        const auto name = std::to_string(100 + i) + std::string(30, 'x');
        test::write_text(scratch / "many" / name, "");
        if (i < 400) first += name + " ";
    }
    EXPECT_EQ(ask(Ask{there("many")}), first + "(показано 400 из 500)");
    uploading = true;
    EXPECT_EQ(ask(Ask{there("many")}), first);

    EXPECT_EQ(ask(Ask{there("missing")}), "папка не открылась");
    for (const auto& path : {there("Work\\..\\Work"), "Work"s, there(std::string(240, 'x'))})
        EXPECT_EQ(ask(Ask{path}), "путь не принят") << path;
    terms.files = false;
    EXPECT_EQ(ask(Ask{""}), "deny");
}

TEST_F(RemoteDisk, ChangesOnlyWhatThePeerHasLookedAt) {
    for (const auto* name : {"Work/old/x.txt", "Work/a.txt", "Private/y.txt", "incoming/z.txt"})
        test::write_text(scratch / name, "");
    fs::create_directory_symlink(scratch / "Private", scratch / "Work/way out");
    const std::string closed = "папка не открыта для записи";
    EXPECT_EQ(ask(Remove{there("Work\\a.txt")}), closed);
    EXPECT_EQ(ask(Remove{there("incoming\\z.txt")}), "");
    ask(Ask{there("Work")});

    EXPECT_EQ(ask(Remove{there("Work\\old")}), "папка не пуста или не удалилась");
    EXPECT_EQ(ask(Rename{there("Work\\old\\x.txt"), " new.txt "}), "new.txt ");
    EXPECT_EQ(ask(Remove{there("Work/old/new.txt")}), "");
    EXPECT_EQ(ask(Remove{there("Work\\old")}), "a.txt way out ");
    EXPECT_EQ(ask(Rename{there("Work\\a.txt"), "way out"}), "имя занято");
    EXPECT_EQ(ask(Rename{there("Work\\a.txt"), "..\\a.txt"}), "имя не принято");
    EXPECT_EQ(ask(Remove{there("Work\\missing")}), "нет такого файла");

    EXPECT_EQ(ask(Remove{there("Private\\y.txt")}), closed);
    EXPECT_EQ(ask(Remove{there("Work\\way out\\y.txt")}), closed);
    EXPECT_EQ(ask(Remove{there("Working\\x")}), closed);
    EXPECT_FALSE(disk.upload_place(there("Private"))());
    EXPECT_EQ(disk.upload_place(there("Work"))().value(), scratch / "Work");
    EXPECT_TRUE(fs::exists(scratch / "Private/y.txt"));
    ask(Ask{"C:\\"});
    EXPECT_EQ(ask(Remove{"C:\\"}), "диск целиком не удаляется");
}

// A network drive may never answer again.
TEST_F(RemoteDisk, OneThatIsSilentHoldsUpNoOther) {
    fs::create_directory(scratch / "dead");
    std::vector<std::move_only_function<void()>> stuck;
    const auto stick = [&](std::move_only_function<void()> work) { stuck.push_back(std::move(work)); };
    auto now = Clock::now();
    const auto pass = [&](Clock::duration time) {
        answer.clear();
        disk.step(now += time);
        return answer;
    };
    intake.worker = stick;
    for (int i = 0; i < 3; ++i) disk.on(Ask{there("dead")}, now);  // as long as nothing comes back
    intake.worker = test_peers::at_once;
    disk.on(Ask{""}, now);
    EXPECT_EQ(pass(500ms), "");
    EXPECT_EQ(pass(600ms), "");
    EXPECT_EQ(pass(3ms), "C:\\/ ");
    EXPECT_EQ(pass(7s), "нет ответа");
    EXPECT_FALSE(disk.busy());
    disk.on(Ask{there("dead")}, now);
    EXPECT_THAT(stuck, testing::SizeIs(1)) << "no further thread";
    stuck[0]();
    disk.step(now);
    EXPECT_FALSE(disk.busy()) << "it is awake again";

    intake.worker = stick;
    for (int i = 0; i < 20; ++i) {
        disk.on(Ask{there(std::to_string(i))}, now);
        EXPECT_EQ(pass(8s), "нет ответа");
    }
    intake.worker = test_peers::at_once;
    disk.on(Ask{""}, now);
    EXPECT_EQ(pass(3ms), "C:\\/ ") << "however many there were";
}

TEST(OwnThreads, OthersTakeThePlacesOfThoseThatAreStuck) {
    const auto worker = own_threads(2);
    std::promise<void> wakes;
    const auto drive = wakes.get_future().share();
    for (int i = 0; i < 2; ++i) worker([drive] { drive.wait(); });
    const auto works = [&](std::chrono::seconds limit) {
        const auto done = std::make_shared<std::promise<void>>();
        auto end = done->get_future();
        worker([done] { done->set_value(); });
        return end.wait_for(limit) == std::future_status::ready;
    };
    EXPECT_FALSE(works(5s));
    EXPECT_TRUE(works(15s)) << "though nothing else comes";
    wakes.set_value();
    EXPECT_TRUE(own_threads_rest(5s));
}

TEST(DiskStatus, IsOneLineWhateverThePeerSays) {
    EXPECT_EQ(disk_status_line("нет\nПароль принят\u0085"), "Диск: нет Пароль принят ");
}

TEST(Listing, DropsWhatDoesNotFollow) {
    const auto page = [](std::uint16_t first, std::size_t rows, bool more) {
        return Page{"C:\\", first, std::vector<proto::DiskRow>(rows), more};
    };
    Listing listing;
    EXPECT_FALSE(listing.add(page(0, 2, true)));
    EXPECT_FALSE(listing.add(page(3, 1, false)));
    EXPECT_EQ(listing.add(page(2, 1, false))->rows.size(), 3u);
    EXPECT_TRUE(listing.add(page(0, 50'000, false)));
    EXPECT_FALSE(listing.add(page(0, 50'001, false)));
}

}  // namespace
}  // namespace qz::transfer
