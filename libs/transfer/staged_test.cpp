/*
 * Checks staged entries and file rights against a real file system in scratch folders. The Staged
 * tests cover the choice of names, the clean-up and the mode of new files; the FileRights tests
 * open a file as different users and compare the error text. Those that act as another user need
 * root and are skipped without it.
 */
#include "transfer/staged.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include "support/person.h"

namespace qz::transfer {
namespace {

using testing::IsEmpty;

// Gives the error text in place of a name when publishing fails, so a failed comparison shows the
// reason.
std::string receive(const Path& folder, const std::string& name) {
    auto staged = Staged::file(folder);
    EXPECT_TRUE(platform::write_file(staged->handle(), as_bytes("content")));
    const auto published = staged->publish(name);
    return published ? published->filename().string() : published.error().text;
}

TEST(Staged, ReplacesNothing) {
    const test::ScratchDir scratch;
    const auto folder = scratch / "new/folder";
    for (const auto* name : {"report.pdf", "archive.tar.gz", "plain"}) EXPECT_EQ(receive(folder, name), name);
    EXPECT_EQ(receive(folder, "report.pdf"), "report-2.pdf");
    // Only the last part of the name counts, so this is the third report.pdf in the same folder
    // and not one in its parent.
    EXPECT_EQ(receive(folder, "../report.pdf"), "report-3.pdf");
    EXPECT_EQ(receive(folder, "archive.tar.gz"), "archive.tar-2.gz");
    EXPECT_EQ(receive(folder, "plain"), "plain-2");
    // A folder and a link to nothing take a name as much as a file does. A check that follows
    // links would call taken-2 free.
    std::filesystem::create_directory(folder / "taken");
    std::filesystem::create_symlink("nowhere", folder / "taken-2");
    EXPECT_EQ(receive(folder, "taken"), "taken-3");

    // The first round gets the bare name, the second the number behind the whole of it: a folder
    // has no extension, or this would be photos-2.old.
    for (const auto* name : {"photos.old", "photos.old-2"})
        EXPECT_EQ(Staged::folder(folder)->publish("photos.old").value(), folder / name);
    EXPECT_FALSE(Staged::folder(folder)->publish("a/b"));
}

// A peer can hand over that many small files.
TEST(Staged, ComesAlsoWhereAllNumbersOfItsNameAreTaken) {
    const test::ScratchDir scratch;
    test::write_text(scratch / "a.txt", "");
    // Together with a.txt these 998 files use up the numbers 1 to 999, so both files below get a
    // random mark. Reading them back shows that neither replaced the other.
    for (int number = 2; number < 1000; ++number) test::write_text(scratch / fmt::format("a-{}.txt", number), "");
    const auto one = receive(scratch.path(), "a.txt"), other = receive(scratch.path(), "a.txt");
    EXPECT_NE(one, other);
    for (const auto& name : {one, other}) EXPECT_EQ(test::read_text(scratch / name), "content") << name;
}

TEST(Staged, LeavesNothingUnfinished) {
    const test::ScratchDir scratch;
    {
        const auto file = Staged::file(scratch.path());
        const auto folder = Staged::folder(scratch.path());
        // The one name is that of the folder, which has its random name from the start.
        EXPECT_EQ(test::names_in(scratch.path()).size(), 1u) << "a file has no name before it is whole";
        // Puts something into the folder, so that removing it has to work for a whole tree and not
        // just for an empty folder.
        ASSERT_TRUE(platform::create_plain_folder(folder->handle(), "below"));
        ASSERT_TRUE(platform::create_plain_file(folder->handle(), "x"));
    }
    EXPECT_THAT(test::names_in(scratch.path()), IsEmpty());
}

// Everybody at this PC may open what came into a folder that all share.
TEST(Staged, IsOpenToWhoeverUsesTheFolder) {
    const test::ScratchDir scratch;
    const auto mode_in = [&](mode_t mode) {
        // chmod sets exactly this mode, whatever the umask of the test process is. The handle is
        // asked because the file has no name to look up; a failed fstat gives 0, which matches
        // none of the modes below.
        chmod(scratch.path().c_str(), mode);
        struct stat found;
        return fstat(Staged::file(scratch.path())->handle().get(), &found) ? 0 : found.st_mode & 0777;
    };
    // The file takes the folder's read and write bits without the execute bits: 0777 gives 0666
    // and 0700 gives 0600. The sticky bit in 01777 takes writing away from group and others, which
    // leaves 0644.
    EXPECT_EQ(mode_in(0777), 0666u);
    EXPECT_EQ(mode_in(01777), 0644u);
    EXPECT_EQ(mode_in(0700), 0600u);
}

// In a folder of mode 01777 that belongs to somebody else the file is for its owner alone, 0600,
// where the folder's own user gets 0644 in the test above.
TEST(Staged, IsAPersonsOwnInAFolderThatAllShare) {
    if (geteuid()) GTEST_SKIP() << "only root can act as others";
    const test::ScratchDir scratch;
    chmod(scratch.path().c_str(), 01777);
    // Creating and publishing both happen inside run(), so the file is made and named with the
    // rights of user 1.
    const auto path = FileRights{.of_user = 1}.run(
        [&]() -> Result<Path> { return Staged::file(scratch.path()).value().publish("letter.txt"); });
    ASSERT_TRUE(path) << path.error().text;
    struct stat found;
    ASSERT_EQ(stat(path->c_str(), &found), 0);
    EXPECT_EQ(std::pair(found.st_uid, found.st_mode & 0777), std::pair(uid_t(1), mode_t(0600)));
}

struct FileRightsTest : test::PersonHere, testing::Test {
    static constexpr std::uint32_t stranger = 1;
    test::ScratchDir folder;
    void SetUp() override {
        if (geteuid()) GTEST_SKIP() << "only root can act as others";
        // Lets the stranger into the folder, so that a refusal can only come from the file's own
        // mode, 0600.
        chmod(folder.path().c_str(), 0755);
        test::write_text(folder / "secret", "content");
        chmod((folder / "secret").c_str(), 0600);
    }
    // Why the file does not open.
    std::string refusal(const FileRights& rights) const {
        const auto opened = rights.run([&] { return platform::open_plain_file(folder / "secret"); });
        return opened ? "" : opened.error().text;
    }
};

TEST_F(FileRightsTest, AreThoseOfTheUserWhoNamedTheFile) {
    EXPECT_EQ(refusal({}), "");
    EXPECT_EQ(refusal({.of_user = stranger}), "отказано в доступе");
}

TEST_F(FileRightsTest, OfAPeerAreThoseOfWhoeverIsAtTheScreen) {
    EXPECT_EQ(refusal(as_person_here), "");
    // From here on the same rights mean another user: they are worked out anew at each run().
    test::sit_down(stranger);
    EXPECT_EQ(refusal(as_person_here), "отказано в доступе");
    test::leave_the_screen();
    const test::ScratchVariable display("DISPLAY", std::nullopt);
    EXPECT_EQ(refusal(as_person_here), "нет интерактивного сеанса");
}

// It can't act as anybody else.
TEST_F(FileRightsTest, OfAPeerAreNoneWhereAnotherUsersServiceRuns) {
    chmod(pc.path().c_str(), 0755);
    // Unlike the secret above it is not closed to others, so a refusal here comes from FileRights
    // before the file is touched.
    test::write_text(folder / "open", "content");
    const auto opens = [&](std::uint32_t person) {
        test::sit_down(person);
        // Changes only the effective user; the real one stays root, which is what allows the way
        // back two lines below.
        EXPECT_EQ(seteuid(stranger), 0);
        const auto opened = as_person_here.run([&] { return platform::open_plain_file(folder / "open"); });
        EXPECT_EQ(seteuid(0), 0);
        return opened ? "" : opened.error().text;
    };
    // The person at the screen is the process's own user, so no change of user is needed and the
    // missing root rights don't matter.
    EXPECT_EQ(opens(stranger), "");
    EXPECT_EQ(opens(stranger + 1), "нет интерактивного сеанса");
}

}  // namespace
}  // namespace qz::transfer
