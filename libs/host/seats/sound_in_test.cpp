#include "host/seats/sound_in.h"

#include <gmock/gmock.h>

using namespace qz;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Ears : testing::Test {
    host::SoundIn sound;
    std::vector<int> play(std::uint64_t counter) {
        sound.put(counter, {std::uint8_t(counter)});
        return later(0ms);
    }
    std::vector<int> later(Clock::duration time) {
        advance_clock(time);
        std::vector<int> played;
        for (const auto& packet : sound.take()) played.push_back(packet[0]);
        return played;
    }
};

TEST_F(Ears, APacketThatComesAgainIsHeardInItsTurn) {
    EXPECT_THAT(play(7), ElementsAre(7));
    EXPECT_THAT(play(8), ElementsAre(8));
    EXPECT_THAT(play(10), IsEmpty());
    EXPECT_THAT(play(9), ElementsAre(9, 10));
    EXPECT_THAT(play(12), IsEmpty());
    EXPECT_THAT(later(120ms), ElementsAre(12)) << "it is lost";
    EXPECT_THAT(play(11), IsEmpty());
    EXPECT_THAT(play(13), ElementsAre(13));
}

TEST_F(Ears, AnOlderPeerThatRepeatsNothingIsWaitedForOnce) {
    EXPECT_THAT(play(1), ElementsAre(1));
    EXPECT_THAT(play(2), ElementsAre(2));
    EXPECT_THAT(play(4), IsEmpty());
    EXPECT_THAT(later(120ms), ElementsAre(4));
    for (const int counter : {5, 6, 8, 9, 10, 12, 13}) EXPECT_THAT(play(counter), ElementsAre(counter));
}

TEST_F(Ears, NothingIsMissedWhereOtherMessagesCountToo) {
    for (const int counter : {3, 9, 14, 30}) EXPECT_THAT(play(counter), ElementsAre(counter));
    for (int counter = 1; counter < 200; ++counter) play(counter);
    EXPECT_THAT(play(1), ElementsAre(1)) << "the peer began anew";
}

}  // namespace
