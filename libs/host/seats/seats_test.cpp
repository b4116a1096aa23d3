#include "host/sessions/opened.h"
#include "support/session.h"

namespace qz::host {
namespace {

struct SeatsTest : test::TwoPcs<> {
    Seat& call(int number, std::string requester) {
        auto& seat = *ensure_in(pc.host, std::to_string(number));
        seat.guest.requester = std::move(requester);
        return seat;
    }
    bool waits(int number) { return pc.host.seats.by_session(std::to_string(number)); }
};

TEST_F(SeatsTest, WhoCallsOverAndOverPushesNobodyElseOutOfTheLine) {
    for (int i = 0; i < 3; ++i) call(i, "works here").guest = {.stage = Guest::inside};
    EXPECT_TRUE(pc.host.seats.all_at_work());
    call(10, "honest");
    auto& question = call(11, "asks").guest;
    question.stage = Guest::asks_person;
    question.asked_at = Clock::now();
    call(12, "many").guest.known = true;
    call(13, "many").guest.stage = Guest::owes_code;
    for (int i = 20; i < 100; ++i) call(i, "many");
    EXPECT_TRUE(waits(10) && waits(11) && waits(12) && waits(13));
    EXPECT_FALSE(waits(20));
    EXPECT_TRUE(waits(99));
    for (int i = 100; i < 200; ++i) call(i, std::to_string(i));
    EXPECT_FALSE(waits(10));
    EXPECT_TRUE(waits(0) && waits(11) && waits(12) && waits(13));
}

// Over the network anybody can come from many addresses.
TEST_F(SeatsTest, TheNetworkPushesNobodyOutWhoCameOverTheServer) {
    call(1, "typing");
    for (int i = 10; i < 100; ++i) {
        auto& seat = call(i, fmt::format("lan:{}", i));
        seat.lan.emplace();
        seat.opened = i != 30;
    }
    EXPECT_TRUE(waits(1));
    EXPECT_FALSE(waits(30));
}

// One neighbour has many addresses, and wrong passwords for all of them.
TEST_F(SeatsTest, WhoGuessesPushesNobodyOutWhoWasHereBefore) {
    call(1, "types").guest.known = true;
    for (int i = 10; i < 100; ++i)
        if (auto* seat = ensure_in(pc.host, std::to_string(i))) {
            seat->guest.requester = fmt::format("lan:{}", i);
            seat->guest.judged = true;
        }
    EXPECT_TRUE(waits(1));
    EXPECT_TRUE(waits(10));
}

TEST_F(SeatsTest, WhosePasswordIsJudgedGivesWayToKnownDevicesOnly) {
    call(1, "honest").guest.judged = true;
    for (int i = 10; i < 50; ++i) call(i, std::to_string(i));
    EXPECT_TRUE(waits(1));
    for (auto& seat : pc.host.seats.incoming) seat.guest.judged = true;
    EXPECT_FALSE(ensure_in(pc.host, "stranger"));
    EXPECT_TRUE(ensure_in(pc.host, "known", true));
    EXPECT_FALSE(waits(1));
    for (auto& seat : pc.host.seats.incoming) seat.guest = {.judged = true, .requester = "guesses"};
    EXPECT_TRUE(ensure_in(pc.host, "stranger"));
}

}  // namespace
}  // namespace qz::host
