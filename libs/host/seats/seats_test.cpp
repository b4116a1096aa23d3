#include "host/sessions/opened.h"
#include "support/session.h"

namespace qz::host {
namespace {

struct SeatsTest : test::TwoPcs<> {};

TEST_F(SeatsTest, WhoStillOwesThePasswordMakesRoomForOthers) {
    auto& places = pc.host.seats.incoming;
    for (const auto* session : {"s0", "s1", "s2"}) {
        auto& access = (*pc.host.seats.place_for(session) = open_seat(pc.host, session))->access;
        access.awaiting_password = true;
        access.requester = session;
    }
    const auto guest = [&] { return pc.host.seats.guest_to_go(); };
    EXPECT_EQ(guest(), nullptr);
    places[2]->access.requester = places[1]->access.requester;
    EXPECT_EQ(guest(), places[1].get()) << "nobody needs two places";
    places[2]->access.awaiting_password = false;
    EXPECT_EQ(guest(), nullptr);
    pass(60s);
    EXPECT_EQ(guest(), places[0].get());
    places[0]->access.judging = true;
    EXPECT_EQ(guest(), places[1].get());
}

}  // namespace
}  // namespace qz::host
