// What a PC takes from its update servers, and what it refuses.
#include "updates/download.h"

#include "updates/pc.h"

using namespace testing;
using namespace qz;
using namespace qz::updates;
namespace wire = proto::wire;

namespace {

// The tests put a release into the shared folder, damage it or the servers' answers, and call
// fetch(). What counts afterwards is the returned package or error, the notices in told and the
// files left in the staging folder.
struct DownloadTest : test::UpdatesTest {
    const Installed old{Installed::program, "0.72a24"};
    const std::string package = [] {
        std::string bytes(2 * 262144 + 1, 'x');
        // The second term keeps the pieces apart. i * 7 alone repeats every 256 bytes, so the
        // bytes at 0 and 262144 would be equal. With i / 1000 added they are 0 and 262, which is 6
        // as a byte, so pieces in a wrong order change the package.
        for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = char(i * 7 + i / 1000);
        return released(std::move(bytes));
    }();
    std::vector<event::UpdateNotice> told;

    // The two servers answer in this order.
    Cluster cluster() const {
        // Built anew for each fetch, so the list is in force whatever the clock says by then.
        const auto now = std::uint64_t(unix_seconds());
        return {{now, now + 3600, exchange.updates.nodes}, test::server_signer().public_key()};
    }
    auto fetch(const Installed& installed) {
        // The notices of an earlier fetch would spoil the checks on the first, the last and the
        // number of them.
        told.clear();
        return run(fetch_update(origin, cluster(), 1, installed, [&](const auto& notice) { told.push_back(notice); }));
    }
    auto fetch() { return fetch(old); }
    std::string failure() {
        const auto fetched = fetch();
        return fetched ? "" : fetched.error().text;
    }
    std::set<std::string> staged() const { return test::names_in(state / "updates-machine-v1"); }
};

TEST_F(DownloadTest, ANewerReleaseIsFetchedWhole) {
    const auto manifest = release("0.72a25", package);
    const auto fetched = fetch();
    ASSERT_TRUE(fetched) << fetched.error().text;
    ASSERT_TRUE(*fetched);
    EXPECT_EQ((*fetched)->path, state / "updates-machine-v1/q-zandrel-client-0.72a25.part");
    EXPECT_EQ((*fetched)->manifest, manifest);
    EXPECT_TRUE(test::read_text((*fetched)->path) == package);

    using Notice = event::UpdateNotice;
    // The first and the last notice alone are fixed. How many come between them depends on how the
    // package is cut into pieces.
    ASSERT_GE(told.size(), 2u);
    EXPECT_EQ(std::tuple(told[0].state, told[0].progress, told[0].offered, told[0].size, told[0].installed),
              std::tuple(Notice::downloading, 0, "0.72a25", package.size(), "0.72a24"));
    EXPECT_EQ(std::tuple(told.back().state, told.back().progress), std::tuple(Notice::checking, 100));
}

TEST_F(DownloadTest, OnlyOlderProgramsAreRenewed) {
    release("0.72a25", package);
    // One installed version equals the offer and the other is newer, since b1 comes after a25.
    // Neither is an error: the fetch succeeds with an empty result and sends a single notice.
    for (const auto& installed :
         {Installed{Installed::program, "0.72a25"}, Installed{Installed::service_only, "0.72b1"}}) {
        const auto fetched = fetch(installed);
        ASSERT_TRUE(fetched);
        EXPECT_FALSE(*fetched);
        ASSERT_EQ(told.size(), 1u);
        EXPECT_EQ(told[0].state, event::UpdateNotice::no_offer);
    }
    // A program whose version can't be read counts as older than the offer, so it is renewed. One
    // that isn't there at all is an error instead, to be tried on another night.
    EXPECT_TRUE(*fetch({Installed::unreadable}));
    const auto nowhere = fetch({Installed::absent});
    ASSERT_FALSE(nowhere);
    EXPECT_EQ(nowhere.error().again, Failure::another_night);
    EXPECT_THAT(nowhere.error().text, StartsWith("Установленный компонент не найден"));
}

TEST_F(DownloadTest, WhatWasNotSignedIsRefused) {
    // Every refusal must give its reason, allow another try soon and leave nothing in the staging
    // folder.
    const auto refused = [&](std::string_view reason, std::string_view what) {
        const auto fetched = fetch();
        ASSERT_FALSE(fetched) << what;
        EXPECT_THAT(fetched.error().text, HasSubstr(reason)) << what;
        EXPECT_EQ(fetched.error().again, Failure::soon) << what;
        EXPECT_THAT(staged(), IsEmpty()) << what;
    };
    auto manifest = release("0.72a25", package);
    const auto manifest_file = exchange.updates.folder / "client.manifest";
    auto changed = package;
    // The manifest still describes the unchanged package. The size stays the same, so no piece
    // looks wrong and the checksum of the whole has to tell.
    changed[300'000] ^= 1;
    test::write_text(exchange.updates.folder / "client.release", changed);
    refused("контрольная сумма выпуска не совпала", "a changed byte in the package");
    // Here the manifest promises more bytes than the file has, so a piece comes back too short and
    // the fetch ends before there is a whole to check.
    test::write_text(exchange.updates.folder / "client.release", package.substr(0, 300'000));
    refused("кусок выпуска не тот", "a package that is cut off");
    test::write_text(exchange.updates.folder / "client.release", package);

    // Both nodes have to misbehave, or the other one would step in and the fetch would succeed.
    for (auto* node : {&control, &mirror})
        node->forge = [](proto::Wire& answer) {
            if (auto* chunk = std::get_if<wire::UpdateChunk>(&answer)) chunk->body.push_back(0);
        };
    refused("кусок выпуска не тот", "more than was asked");
    for (auto* node : {&control, &mirror}) node->forge = {};

    manifest.version = "0.72a26";
    // Written by hand, because release() would sign with the servers' key. The version is raised
    // too, so the manifest would be a newer release if its signature held.
    test::write_text(exchange.updates.folder / "client.manifest",
                     as_text(test::Signer({9}).pack(proto::pack(manifest), proto::update_manifest_label)));
    refused("подпись не сошлась", "another key");
}

TEST_F(DownloadTest, NobodyLeadsAPcBack) {
    auto manifest = release("0.72a25", package);
    // This success makes 0.72a25 the known release of this state folder. The steps below are
    // measured against it: an older version, the same version with other contents, and no manifest
    // at all. The newer 0.72a26 is taken again.
    ASSERT_EQ(failure(), "");
    constexpr auto led_back = "зеркала откатывают или подменяют уже известный выпуск";
    release("0.72a24", package);
    EXPECT_EQ(failure(), led_back);
    release("0.72a25", "another package");
    EXPECT_EQ(failure(), led_back);
    std::filesystem::remove(exchange.updates.folder / "client.manifest");
    EXPECT_EQ(failure(), "зеркала не содержат уже известный выпуск");
    release("0.72a26", package);
    EXPECT_EQ(failure(), "");

    // A key that the owner has changed since.
    test::write_text(state / "update-client-proven.bin",
                     as_text(test::Signer({9}).pack(proto::pack(manifest), proto::update_manifest_label)));
    EXPECT_EQ(failure(), "подпись не сошлась");
    // That the removal succeeds shows that the refused record was still there: a record with a
    // wrong signature stops the fetch and isn't dropped by it. Without the record the same release
    // is fetched again.
    EXPECT_TRUE(std::filesystem::remove(state / "update-client-proven.bin"));
    EXPECT_EQ(failure(), "");
}

// Whoever has broken into the control server can sign manifests, and no programs.
TEST_F(DownloadTest, WhatTheServersAloneHaveSignedIsNoRelease) {
    // release() signs the manifest with the servers' key, so the manifest holds. The 64 characters
    // at the end stand where released() would put the signature of the release key, which is as
    // long.
    release("9999.9999", "#!/bin/sh\nid > /tmp/owned\n" + std::string(64, '#'));
    const auto fetched = fetch();
    ASSERT_FALSE(fetched);
    EXPECT_THAT(fetched.error().text, HasSubstr("обновление не подписано ключом выпуска"));
    EXPECT_EQ(fetched.error().again, Failure::never);
    EXPECT_THAT(staged(), IsEmpty());
    // The refused 9999.9999 must not become the known release. If it did, this lower version would
    // count as a step back.
    release("0.72a25", package);
    EXPECT_EQ(failure(), "");
}

TEST_F(DownloadTest, AnotherServerStepsIn) {
    release("0.72a25", package);
    // Whichever is asked first falls silent after its first piece.
    int pieces = 0;
    for (auto* node : {&control, &mirror})
        node->forge = [&, node](proto::Wire& answer) {
            // The count is shared by both nodes, and the second piece silences whichever node
            // sends it. Later pieces count 3 and more, so the other node is never silenced and can
            // finish the package.
            if (std::holds_alternative<wire::UpdateChunk>(answer) && ++pieces == 2) node->set_silent(true);
        };
    const auto fetched = fetch();
    ASSERT_TRUE(fetched) << fetched.error().text;
    EXPECT_TRUE(test::read_text((*fetched)->path) == package);
}

TEST_F(DownloadTest, EarlierDownloadsMakeRoom) {
    const auto folder = state / "updates-machine-v1";
    // One older file of this program, one with the very name of the new package, one of the other
    // program, and one whose name holds no version. The first goes, the second is overwritten, and
    // the last two stay.
    for (const auto* name : {"q-zandrel-client-0.70a3.part", "q-zandrel-client-0.72a25.part",
                             "q-zandrel-admin-0.70a3.part", "q-zandrel-client-notes.part"})
        test::write_text(folder / name, "x");
    release("0.72a25", package);
    EXPECT_EQ(failure(), "");
    EXPECT_THAT(staged(), ElementsAre("q-zandrel-admin-0.70a3.part", "q-zandrel-client-0.72a25.part",
                                      "q-zandrel-client-notes.part"));

    // A folder with something in it can't be removed as a file can. The fetch then fails and names
    // what is in its way, though the package itself could be had.
    std::filesystem::create_directories(folder / "q-zandrel-client-0.70a3.part/x");
    const auto fetched = fetch();
    ASSERT_FALSE(fetched);
    EXPECT_THAT(fetched.error().text, HasSubstr("старый файл обновления не удалён q-zandrel-client-0.70a3.part"));
}

// scripts/sign-release.sh knows the form of a manifest by itself.
TEST_F(DownloadTest, AReleaseThatTheScriptSignedIsTaken) {
    // The test relies on its own place in the build tree: two levels up are the build folder and
    // its trust folder, and the scripts lie beside the build folder.
    const auto build = platform::own_image().parent_path().parent_path();
    test::write_text(dir / "program", package);
    const auto sign = [&](std::string version) {
        return std::system(fmt::format("'{}/scripts/sign-release.sh' '{}' {} '{}' client '{}' 2> /dev/null",
                                       build.parent_path().native(), (dir / "program").native(), version,
                                       exchange.updates.folder.native(), (build / "trust").native())
                               .c_str());
    };
    // The script has to refuse a number with a leading zero before it offers anything, hence the
    // non-zero exit status.
    EXPECT_NE(sign("0.72a025"), 0);
    ASSERT_EQ(sign("0.72a25"), 0);
    const auto fetched = fetch();
    ASSERT_TRUE(fetched) << fetched.error().text;
    // Compared by its beginning, because the script adds a signature behind the file it is given.
    EXPECT_TRUE(test::read_text((*fetched)->path).starts_with(package));
}

}  // namespace
