/*
 * Checks which files and folders are accepted, and what becomes of the refused ones. Most tests
 * lay out real files, links and modes in a scratch folder and compare the text of the refusal; the
 * last one feeds written access descriptions straight to acl::validate_trusted. Two tests need
 * root and are skipped otherwise, because they depend on who owns the files.
 */
#include "records/trusted_files.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include "support/scratch.h"

namespace qz::setup {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::MatchesRegex;

// An empty text means no refusal, which includes a file that does not exist.
std::string refusal(const Path& file, std::uint64_t limit = 100) {
    const auto content = read_trusted_service_file(file, limit);
    return content ? "" : content.error().text;
}

std::vector<std::string> names(const Path& folder) {
    std::vector<std::string> found;
    for (const auto& entry : fs::directory_iterator(folder)) found.push_back(entry.path().filename());
    // The order in which a folder lists its entries is not defined, so it is sorted for the
    // comparison.
    std::ranges::sort(found);
    return found;
}

TEST(TrustedFiles, AreReadUpToTheirLimit) {
    test::ScratchDir scratch;
    test::write_text(scratch / "file", std::string(100, 'x'));
    EXPECT_EQ((*read_trusted_service_file(scratch / "file", 100))->size(), 100u);
    EXPECT_EQ(refusal(scratch / "file", 99), "ArtifactRead (None): превышен лимит образа");
    EXPECT_EQ(*read_trusted_service_file(scratch / "none", 100), std::nullopt);
    // A missing folder counts like a missing file: nothing, and no failure.
    EXPECT_EQ(*read_trusted_service_file(scratch / "no/such", 100), std::nullopt);
}

TEST(TrustedFiles, AreReachedDirectlyAndByANameOfOurs) {
    test::ScratchDir scratch;
    test::write_text(scratch / "real/file", "x");
    fs::create_directory_symlink(scratch / "real", scratch / "way");
    // The message names the link on the way, not the file behind it.
    EXPECT_EQ(refusal(scratch / "way/file"),
              "ArtifactInfo (None): перенаправление запрещено: " + (scratch / "way").native());
    EXPECT_EQ(refusal("real/file"), "ArtifactChain (None): для защиты нужен абсолютный путь");
    // Refused by its spelling alone; no such file exists in the scratch folder.
    EXPECT_EQ(refusal(scratch / "real/../file"), "ArtifactChain (None): относительные компоненты запрещены");
    fs::create_hard_link(scratch / "real/file", scratch / "second");
    EXPECT_EQ(refusal(scratch / "real/file"), "") << "a stranger's second name for it takes nothing away";
    // The file still has two names and only the folder changes: now anybody may create in it, so
    // this name could be a stranger's link. The sticky bit does not prevent creating.
    chmod((scratch / "real").c_str(), 01777);
    EXPECT_EQ(refusal(scratch / "real/file"), "ArtifactInfo (None): нужен обычный файл без hardlink/reparse");
}

TEST(TrustedFiles, ThatOthersCanChangeAreMovedAside) {
    test::ScratchDir scratch;
    test::write_text(scratch / "open", "x");
    chmod((scratch / "open").c_str(), 0666);
    fs::create_directory(scratch / "folder");
    fs::create_symlink("/etc/passwd", scratch / "link");
    // The plain reader refuses and leaves things in place, so the same entries are still there for
    // the quarantining reader below.
    EXPECT_EQ(refusal(scratch / "open"), "ArtifactProvenance (None): посторонний SID имеет запись/удаление/смену ACL");
    EXPECT_EQ(refusal(scratch / "link"), "ArtifactMetadata (None): ожидался служебный файл");

    for (const auto* name : {"open", "folder", "link"})
        EXPECT_EQ(*read_service_file_or_quarantine(scratch / name, 100), std::nullopt) << name;
    // Three entries in all: the old names are gone, and each thing is kept under its new one.
    const std::string moved = "\\.untrusted-[0-9a-f]+";
    EXPECT_THAT(names(scratch.path()),
                testing::ElementsAre(MatchesRegex("folder" + moved), MatchesRegex("link" + moved),
                                     MatchesRegex("open" + moved)));
}

TEST(TrustedFiles, OfAStrangerAreRefused) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root to make a file of somebody else's";
    test::ScratchDir scratch;
    test::write_text(scratch / "file", "x");
    // The mode is untouched, so the owner alone is the reason for the refusal.
    ASSERT_EQ(chown((scratch / "file").c_str(), 1234, 1234), 0);
    EXPECT_THAT(refusal(scratch / "file"), HasSubstr("владелец не SYSTEM/Administrators/текущий console SID"));
}

TEST(TrustedFiles, InstallFolderMustNotBeOpenToOthers) {
    // hold_install_directory does not accept the process's own user, so without root the first
    // expectation below would fail on the owner.
    if (geteuid() != 0) GTEST_SKIP() << "an ordinary user's folder is no install folder";
    test::ScratchDir scratch;
    EXPECT_TRUE(hold_install_directory(scratch.path()));
    chmod(scratch.path().c_str(), 01777);
    EXPECT_THAT(hold_install_directory(scratch.path()).error().text, HasSubstr("небезопасный каталог установки"));
}

TEST(TrustedFiles, StrangersMayCreateBesideTheStateFolderButNotTakeItOver) {
    // Builds a description in the SDDL notation of Windows: the system account as owner, then the
    // grants under test. The own user is not accepted, so the result does not depend on who runs
    // the test.
    const auto verdict = [](std::string_view grants, std::uint32_t reserved) {
        return acl::validate_trusted(*platform::parse_access(std::string("O:SYD:P").append(grants)), false, reserved)
            .has_value();
    };
    EXPECT_TRUE(verdict("", acl::any_write));
    EXPECT_FALSE(verdict("(A;;0x2;;;BU)", acl::any_write));
    // The same grant to ordinary users is refused above: 0x2 is part of any_write, but 0x2 &
    // 0xd0040 is 0.
    EXPECT_TRUE(verdict("(A;;0x2;;;BU)", acl::any_takeover));
    EXPECT_FALSE(verdict("(A;;0x40;;;BU)", acl::any_takeover));
    // GA is the generic form of all rights; it is caught because validate_trusted widens it first.
    EXPECT_FALSE(verdict("(A;;GA;;;BU)", acl::any_takeover));
    // IO marks the grant as one for things created inside, so even all rights do not count against
    // the folder itself.
    EXPECT_TRUE(verdict("(A;OICIIO;GA;;;CO)", acl::any_write));
}

}  // namespace
}  // namespace qz::setup
