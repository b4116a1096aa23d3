// What outlasts a restart: a release that waits for the night, and how often one was tried. And what is installed.
#include <sys/stat.h>
#include <unistd.h>

#include "platform/service_manager.h"
#include "updates/download.h"
#include "updates/pc.h"
#include "updates/retry_budget.h"

using namespace testing;
using namespace qz;
using namespace qz::updates;

namespace {

// These tests write records into the state folder and read them back as a restarted service would,
// without a server being asked. The package is put in place by hand, where a download would have
// left it.
struct KeptTest : test::UpdatesTest {
    const std::filesystem::path record = state / "update-ready-client.v1.json";
    const std::string package = released("package");
    ReadyUpdate ready() {
        const auto manifest = release("0.72a25", package);
        const auto path = state / "updates-machine-v1/q-zandrel-client-0.72a25.part";
        test::write_text(path, package);
        return {manifest, path};
    }
    bool restored() { return restore(state, 1).has_value(); }
};

TEST_F(KeptTest, AReadyUpdateComesBackWithItsPackage) {
    const auto update = ready();
    keep(state, update);
    // As earlier versions wrote it.
    EXPECT_THAT(test::read_text(record),
                AllOf(StartsWith(R"({"manifest":{"component":1,"version":"0.72a25","size":71,"sha256":[)"),
                      EndsWith(R"(],"issued_unix":1},"path":")" + update.path + R"("})")));
    const auto back = restore(state, 1);
    ASSERT_TRUE(back);
    EXPECT_EQ(back->manifest, update.manifest);
    EXPECT_EQ(back->path, update.path);
    EXPECT_FALSE(restore(state, 2));

    // This package has the same length and a valid signature of its own. The checksum in the kept
    // manifest is what tells it apart, and the record is deleted along with the refusal.
    test::write_text(update.path, released("packagE"));
    EXPECT_FALSE(restored());
    EXPECT_FALSE(exists(record)) << "it is fetched again";
}

TEST_F(KeptTest, ARecordLeadsToNoOtherFile) {
    auto update = ready();
    const auto own = update.path;
    // The contents are the right ones, so a refusal can't be due to the checksum. It has to be due
    // to the path.
    test::write_text(dir / "elsewhere", package);
    // Opening a pipe that nobody writes to normally blocks, so a careless read would hang here and
    // not fail.
    ASSERT_EQ(mkfifo((dir / "pipe").c_str(), 0666), 0);
    for (const auto& path : {dir / "elsewhere", dir / "pipe", state / "updates-machine-v1/../../elsewhere"}) {
        update.path = path;
        keep(state, update);
        EXPECT_FALSE(restored()) << path;
    }
    update.path = own;
    // Now the path in the record is the expected one, but what lies there is no plain file: first
    // a link to the right contents, then a pipe.
    std::filesystem::remove(own);
    std::filesystem::create_symlink(dir / "elsewhere", own);
    keep(state, update);
    EXPECT_FALSE(restored());
    std::filesystem::remove(own);
    ASSERT_EQ(mkfifo(own.c_str(), 0666), 0);
    keep(state, update);
    EXPECT_FALSE(restored());
}

TEST_F(KeptTest, AStrangersRecordIsNotBelieved) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root to make a file of somebody else's";
    keep(state, ready());
    // The contents stay valid and the owner alone changes. That is enough to refuse the record and
    // to delete it.
    ASSERT_EQ(chown(record.c_str(), 1234, 1234), 0);
    EXPECT_FALSE(restored());
    EXPECT_FALSE(exists(record));
}

TEST_F(KeptTest, ABudgetOutlastsARestart) {
    RetryBudget budget;
    // A new budget knows no release, so it allows none until see() has been told of one.
    EXPECT_FALSE(budget.allows("0.72a25"));
    proto::UpdateManifest seen{.component = 1, .version = "0.72a25", .size = 1, .sha256 = {}, .issued_unix = 7};
    EXPECT_TRUE(budget.see(seen));
    // Three tries, half an hour apart. After 29 minutes even the budget read back from disk still
    // says no, and one minute later the next round may begin. After the third try the half hour no
    // longer helps.
    for (int attempt = 0; attempt < 3; ++attempt) {
        ASSERT_TRUE(budget.allows("0.72a25")) << attempt;
        budget.take();
        advance_clock(29min);
        keep(state, 1, budget.record());
        EXPECT_FALSE(read_budget(state, 1).allows("0.72a25")) << "a restart makes nothing earlier";
        advance_clock(1min);
    }
    EXPECT_FALSE(budget.allows("0.72a25"));
    keep(state, 1, budget.record());
    budget = read_budget(state, 1);
    EXPECT_FALSE(budget.allows("0.72a25"));
    EXPECT_FALSE(read_budget(state, 2).allows("0.72a25"));

    // This opens the spent budget again, but only after twelve hours: at 11 it still refuses, at
    // 12 it allows.
    budget.wait_for_another_night();
    advance_clock(11h);
    EXPECT_FALSE(budget.allows("0.72a25"));
    advance_clock(1h);
    EXPECT_TRUE(budget.allows("0.72a25"));
    budget.block();
    keep(state, 1, budget.record());
    EXPECT_THAT(test::read_text(state / "update-blocked-client.v1.json"),
                AllOf(StartsWith(R"({"version":"0.72a25","fail_count":2,"first_unix":)"),
                      EndsWith(R"(,"reason":"requires-action"})")));
    budget = read_budget(state, 1);
    EXPECT_FALSE(budget.allows("0.72a25"));
    // Seeing the same manifest again is no news and leaves the block as it is. With another issue
    // time it is another release, although the version is the same, and the block is lifted.
    EXPECT_FALSE(budget.see(seen));
    EXPECT_FALSE(budget.allows("0.72a25"));
    seen.issued_unix = 8;
    EXPECT_TRUE(budget.see(seen));
    EXPECT_TRUE(budget.allows("0.72a25")) << "another release under its version";
    // This try was for 0.72a25, yet the half hour also holds back 0.72b1. Otherwise a row of new
    // releases could be tried without a pause.
    budget.take();
    seen.version = "0.72b1";
    EXPECT_TRUE(budget.see(seen));
    EXPECT_FALSE(budget.allows("0.72b1")) << "however many there are, one at a time";
    advance_clock(30min);
    EXPECT_TRUE(budget.allows("0.72b1"));
}

TEST_F(KeptTest, TheVersionIsThatOfTheProgramOrElseOfTheService) {
    const auto folder = dir / "programs";
    const auto version = [&](std::uint8_t component) { return text_of(installed(component, folder), component); };
    EXPECT_EQ(version(1), "0.72a24");
    // Nothing is installed yet, though text_of() still gives a version. The kind is what tells an
    // absent program from a present one.
    EXPECT_EQ(installed(1, folder).kind, Installed::absent);
    EXPECT_EQ(version(2), "0.74a16");
    EXPECT_THAT(renewed_components(folder), ElementsAre(1));

    // The test's own image serves as the program, because it carries a version that can be read
    // from the file.
    test::write_text(folder / "q-service", test::read_text(platform::own_image()));
    ASSERT_TRUE(platform::create_service("QService", {.command = '"' + (folder / "q-service").string() + '"'}));
    EXPECT_EQ(version(1), "0.72a24 (только служба)");
    EXPECT_THAT(renewed_components(folder), ElementsAre(1)) << "nobody installed the specialist's program";

    test::write_text(folder / "q-zandrel-admin", test::read_text(platform::own_image()));
    EXPECT_EQ(version(2), "0.72a24");
    EXPECT_THAT(renewed_components(folder), ElementsAre(2));
    // A damaged program is still an installed one: its version reads as older than a fixed one,
    // and the component stays among those to renew.
    test::write_text(folder / "q-zandrel-client", "damaged");
    EXPECT_EQ(version(1), "старее 0.36a1");
    EXPECT_THAT(renewed_components(folder), ElementsAre(1, 2));
}

}  // namespace
