/*
 * Checks the address rules with a time that the tests move by hand, so nothing really waits: steps
 * add to `now`, and the fixture passes it to the peer. Each test starts with two announced
 * addresses, and ports alone tell the addresses apart.
 */
#include "link/peer_address.h"

#include <gmock/gmock.h>

using namespace qz;
using namespace qz::link;
using testing::ElementsAre;

namespace {

Endpoint at(std::uint16_t port) { return {asio::ip::make_address("192.168.1.5"), port}; }

struct PeerAddressTest : testing::Test {
    PeerAddress peer;
    Instant now = Clock::now();

    PeerAddressTest() { peer.set_candidates({at(1), at(2)}); }
    auto opened(std::uint16_t port, std::size_t length = 1000) { return peer.opened(at(port), length, 50, now); }
    std::vector<Endpoint> targets() const {
        const auto targets = peer.targets(now);
        return {targets.begin(), targets.end()};
    }
    // The peer comes from a new port and answers the challenge.
    void move_to(std::uint16_t port) {
        now += 6s;
        // Without a token nothing moves, and the test sees that only in targets().
        if (const auto token = opened(port)) peer.challenge_answered(at(port), *token, now);
    }
};

TEST_F(PeerAddressTest, SendsToTheConfirmedAddressForHalfAMinute) {
    EXPECT_THAT(targets(), ElementsAre(at(1), at(2)));
    EXPECT_FALSE(opened(7)) << "the first one needs no challenge, though it was not announced";
    EXPECT_THAT(targets(), ElementsAre(at(7)));
    now += 30s;
    // At exactly 30 s the confirmation no longer counts; port 7 stays because confirming it made
    // it a candidate.
    EXPECT_THAT(targets(), ElementsAre(at(1), at(2), at(7)));
}

TEST_F(PeerAddressTest, MovesOnlyWithTheRightAnswerFromTheRightPlace) {
    opened(1);
    const auto token = opened(3);
    ASSERT_TRUE(token);
    // A wrong token or address leaves the challenge open, so the right answer below still works.
    peer.challenge_answered(at(3), *token + 1, now);
    peer.challenge_answered(at(4), *token, now);
    EXPECT_THAT(targets(), ElementsAre(at(1)));
    peer.challenge_answered(at(3), *token, now);
    EXPECT_THAT(targets(), ElementsAre(at(3)));
}

TEST_F(PeerAddressTest, ChallengesSeldomAndBriefly) {
    opened(1);
    EXPECT_FALSE(opened(3, 16)) << "50 bytes for 16 would be more than threefold";
    EXPECT_TRUE(opened(4, 17)) << "a newcomer takes the place of an open challenge";
    now += 249ms;
    EXPECT_FALSE(opened(4));
    now += 1ms;
    EXPECT_TRUE(opened(4));
    now += 250ms;
    EXPECT_TRUE(opened(4));
    now += 250ms;
    EXPECT_FALSE(opened(4)) << "three tries";
    now += 250ms;
    EXPECT_FALSE(opened(4)) << "not again at once";
    // The challenge ran out at 1 s and renewed the mark, so the 5 s count from there: at 6 s the
    // mark no longer holds.
    now += 5s;
    EXPECT_TRUE(opened(4));
}

TEST_F(PeerAddressTest, LimitsChallengesAndMoves) {
    opened(1);
    for (std::uint16_t port = 10; port < 18; ++port) EXPECT_TRUE(opened(port)) << port;
    EXPECT_FALSE(opened(18)) << "eight a minute";
    now += 61s;
    for (std::uint16_t port = 20; port < 25; ++port) move_to(port);
    // Port 24 gets a token as well, but its answer would be the fifth move and is refused.
    EXPECT_THAT(targets(), ElementsAre(at(23))) << "four moves in ten minutes";
    now += 601s;
    move_to(30);
    EXPECT_THAT(targets(), ElementsAre(at(30)));
}

}  // namespace
