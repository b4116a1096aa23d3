// Which update servers a PC believes, and which release of theirs.
#include "updates/cluster.h"

#include "updates/pc.h"

using namespace testing;
using namespace qz;
using namespace qz::updates;
namespace wire = proto::wire;

namespace {

// Each test changes what the two nodes, control and mirror, answer, then runs a real client task
// and reads the outcome as text. In failure() an empty string stands for success, so a test can
// compare a message and a success in the same way.
struct ClusterTest : test::UpdatesTest {
    std::string failure() {
        const auto cluster = run(open_cluster(origin));
        return cluster ? "" : cluster.error().text;
    }
    std::string stored() const { return test::read_text(state / "update-directory.bin"); }
    // The control server hands out this list in place of its own.
    void offer(proto::UpdateDirectory list, const test::Signer& signer = test::server_signer()) {
        // Signed here and captured by value, because the hook runs long after this call's
        // arguments are gone.
        const auto packed = signer.pack(proto::pack(list), proto::update_directory_label);
        control.forge = [packed](proto::Wire& answer) {
            if (auto* offer = std::get_if<wire::UpdateDirectoryOffer>(&answer)) offer->packed = packed;
        };
    }
    proto::UpdateDirectory list(std::int64_t issued, std::int64_t life = 3600) const {
        const auto now = unix_seconds();
        // Both numbers are seconds counted from now. list(-3601) with the usual life ended one
        // second ago, and list(600) begins in ten minutes.
        return {std::uint64_t(now + issued), std::uint64_t(now + issued + life), exchange.updates.nodes};
    }
    std::string latest() {
        const auto release = run(latest_release({list(0), test::server_signer().public_key()}, 1));
        if (!release) return release.error().text;
        // A success without a release reads "none", so that it can't be mistaken for an error's
        // text.
        return *release ? (*release)->manifest.version : "none";
    }
};

TEST_F(ClusterTest, AListOfTheControlServerServesUntilItExpires) {
    ASSERT_EQ(failure(), "");
    EXPECT_FALSE(stored().empty());

    // The update servers themselves have a newer one.
    const auto first = stored();
    control.stop();
    // The origin names the control server alone. With that one stopped, the changed file must come
    // from the mirror, whose address the stored list supplies.
    advance_clock(2h);
    ASSERT_EQ(failure(), "");
    EXPECT_NE(stored(), first);

    const auto second = stored();
    // Now nobody answers, so the stored list has to serve by itself, until the 72 hours below
    // outlast it.
    mirror.stop();
    ASSERT_EQ(failure(), "");
    EXPECT_EQ(stored(), second);
    advance_clock(72h);
    EXPECT_THAT(failure(), HasSubstr("сервер обновлений"));
}

TEST_F(ClusterTest, OnlyListsThatTheOwnerSignedAndThatAreInForceCount) {
    offer(list(0), test::Signer({9}));
    EXPECT_EQ(failure(), "сервер обновлений недоступен: подпись не сошлась");
    for (const auto& wrong : {list(-3601), list(600)}) {
        offer(wrong);
        EXPECT_THAT(failure(), EndsWith("не подходит к дате и времени на этом ПК"));
    }
    EXPECT_EQ(stored(), "");
}

TEST_F(ClusterTest, AnOlderListDoesNotReplaceANewerOne) {
    auto newest = list(0);
    offer(newest);
    ASSERT_EQ(failure(), "");
    const auto kept = stored();
    offer(list(-100));
    ASSERT_EQ(failure(), "");
    // The same object is changed so that the issue time stays equal to the second. A fresh list(0)
    // might fall into the next second and count as newer.
    newest.nodes.pop_back();
    offer(newest);
    EXPECT_EQ(failure(), "разные списки серверов обновлений с одним временем выпуска");
    EXPECT_EQ(stored(), kept);
}

TEST_F(ClusterTest, ADamagedListIsReplaced) {
    for (const auto& damaged : {std::string("damaged"), std::string(50'000, 'x')}) {
        test::write_text(state / "update-directory.bin", damaged);
        EXPECT_EQ(failure(), "");
        // The call succeeds and the file has changed: a damaged list is fetched anew and not
        // reported.
        EXPECT_NE(stored(), damaged);
    }
}

TEST_F(ClusterTest, PeopleReadOfServersNotOfLists) {
    control.refusal = "ошибка: каталог update-узлов пуст";
    EXPECT_EQ(failure(), "сервер обновлений пуст");
    control.refusal = "нет прав";
    EXPECT_EQ(failure(), "сервер обновлений недоступен: нет прав");
}

TEST_F(ClusterTest, TheNewestReleaseOfAllServersWins) {
    EXPECT_EQ(latest(), "none");
    release("0.72a25", "package");
    EXPECT_EQ(latest(), "0.72a25");

    // Both nodes serve the same folder, so this makes 0.72a24 the offer of the control server. The
    // mirror's answer is replaced separately.
    auto other = release("0.72a24", "package");
    const auto mirror_offers = [&] {
        // The signed bytes are copied into the hook, so each change to the manifest needs another
        // call before the mirror offers it.
        mirror.forge = [packed = sign(other)](proto::Wire& answer) {
            if (auto* offer = std::get_if<wire::UpdateOffer>(&answer)) offer->packed = packed;
        };
    };
    other.version = "0.72b1";
    mirror_offers();
    EXPECT_EQ(latest(), "0.72b1");
    other.version = "0.72a24";
    // Version and contents still match the control server's manifest. The issue time alone
    // differs, and that is enough for a conflict.
    other.issued_unix = 2;
    mirror_offers();
    EXPECT_EQ(latest(), "зеркала содержат разные манифесты одной версии");
    other.component = 2;
    mirror_offers();
    EXPECT_EQ(latest(), "0.72a24") << "one server that makes no sense doesn't count";
}

TEST_F(ClusterTest, ASilentServerHoldsNobodyUp) {
    release("0.72a25", "package");
    control.set_silent(true);
    EXPECT_EQ(latest(), "0.72a25");
    mirror.refusal = "нет прав";
    // With no server left, the error names each one with its own reason: the silence of the first,
    // the refusal of the second.
    EXPECT_EQ(latest(), "серверы обновлений недоступны: update-1: сервер не ответил вовремя; update-2: нет прав");
}

}  // namespace
