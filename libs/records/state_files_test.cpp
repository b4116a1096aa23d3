/*
 * Checks the replacement of state files from three sides: rights and leftovers after plain writes,
 * targets that are links or folders, and a writer killed at changing moments. For the last, a
 * forked child rewrites three files in a loop and reports each replacement through a pipe, so that
 * the parent knows writing is under way before it kills the child. Each test has a scratch folder
 * of its own.
 */
#include "records/state_files.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>
#include <thread>

#include "support/scratch.h"

namespace qz::secure_state {
namespace {

namespace fs = std::filesystem;

fs::perms mode(const fs::path& file) { return fs::status(file).permissions(); }

TEST(StateFiles, AreReplacedWholeAndClosedToOthers) {
    test::ScratchDir scratch;
    ASSERT_TRUE(write(scratch / "access_mode", "1"));
    ASSERT_TRUE(write(scratch / "access_mode", "2"));
    ASSERT_TRUE(write(scratch / "gate", "pass"));
    EXPECT_EQ(test::read_text(scratch / "access_mode"), "2");
    EXPECT_EQ(mode(scratch / "access_mode"), fs::perms(0600));
    EXPECT_EQ(mode(scratch / "gate"), fs::perms(0644));
    // Two names were written; a third entry would be a draft left behind.
    EXPECT_EQ(std::distance(fs::directory_iterator(scratch.path()), {}), 2);
}

TEST(StateFiles, MoveAsideWhatIsNoPlainFileAndNeverWriteThroughIt) {
    test::ScratchDir scratch;
    test::write_text(scratch / "real/victim", "old");
    fs::create_symlink(scratch / "real/victim", scratch / "real/link");
    fs::create_directory(scratch / "real/folder");
    fs::create_directory_symlink(scratch / "real", scratch / "way");

    for (const auto* name : {"real/link", "real/folder"}) {
        // The link itself has to make way. A write that followed it would change `victim`, which
        // is compared below.
        EXPECT_TRUE(write(scratch / name, "new"));
        EXPECT_EQ(test::read_text(scratch / name), "new");
    }
    EXPECT_EQ(write(scratch / "way/file", "new").error().text, "lease предков: reparse в пути состояния запрещён");
    const auto folder = platform::hold_folder(scratch / "real");
    for (const auto* name : {"", ".", "..", "a/b", "a\\b"})
        EXPECT_EQ(publish(*folder, name, {}).error().text, "имя публикации обязано быть точным leaf") << name;

    EXPECT_EQ(test::read_text(scratch / "real/victim"), "old");
    // `victim`, the new `link` and `folder`, and the two moved aside make five; a draft from a
    // refused publish would be a sixth.
    EXPECT_EQ(std::distance(fs::directory_iterator(scratch / "real"), {}), 5);
}

// Each file holds one letter over and over: a half-written or mixed one shows.
TEST(StateFiles, AreOldOrNewWheneverTheWriterIsKilled) {
    test::ScratchDir scratch;
    const std::string names[] = {"device.key", "gate", "allowed.txt"};
    // The length depends on the letter too: 209,700 bytes for 'a' (97) and 212,200 for 'z' (122).
    // The tail of a longer content under a shorter one would show.
    const auto content = [](char letter) { return std::string(200'000 + letter * 100, letter); };
    for (const auto& name : names) ASSERT_TRUE(write(scratch / name, content('a')));

    std::set<char> seen;
    for (int round = 0; round < 100; ++round) {
        int progress[2];
        ASSERT_EQ(pipe(progress), 0);
        const pid_t writer = fork();
        ASSERT_GE(writer, 0);
        if (writer == 0) {
            // `::write` is the system call, since this namespace's `write` hides it. `_exit` keeps
            // the child from running the parent's test teardown.
            for (char letter = char('a' + round % 26);; letter = letter == 'z' ? 'a' : char(letter + 1))
                for (const auto& name : names)
                    if (!write(scratch / name, content(letter)) || ::write(progress[1], "w", 1) != 1) _exit(1);
        }
        char written[3];
        // Waits until at least one file has been replaced in this round. A pipe may return fewer
        // bytes than asked for, so no more than one is certain.
        ASSERT_GT(read(progress[0], written, 1 + round % 3), 0);
        // The pause grows by 97 µs a round, up to 3977 in round 41, and wraps to 74 in round 42,
        // so the kill meets different steps of a replacement.
        std::this_thread::sleep_for(std::chrono::microseconds(round * 97 % 4000));
        kill(writer, SIGKILL);
        close(progress[0]);
        close(progress[1]);
        int status = 0;
        // The files are compared only once the child is gone; a child that ended itself after a
        // failed write fails the next check.
        waitpid(writer, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
        for (const auto& name : names) {
            const auto found = test::read_text(scratch / name);
            ASSERT_FALSE(found.empty());
            ASSERT_TRUE(found == content(found[0])) << name << " is damaged in round " << round;
            seen.insert(found[0]);
        }
    }
    // Everything began as 'a', and the rounds start from 26 different letters. Few letters seen
    // would mean that the child's writes had no effect.
    EXPECT_GT(seen.size(), 10u);
}

}  // namespace
}  // namespace qz::secure_state
