#include "host/sessions/packet.h"

#include "support/rough_road.h"
#include "support/session.h"

namespace qz::host {
namespace {

using proto::input::Key;

struct PacketTest : test::TwoPcs<> {};

TEST_F(PacketTest, AKeyWhoseReleaseCameFirstDoesNotStayDown) {
    test::RoughRoad road(loop, {.late = 1});  // each message after the next one
    auto near = test::RoughRoad::local_socket(loop), far = test::RoughRoad::local_socket(loop);
    road.set_target(1, far.local_endpoint());
    const std::string session = "lan-0123456789abcdef";
    const Key32 key({1, 2, 3});
    auto viewer = link::PathFollower::lan(std::move(near), road.address(0), session, key, true);
    auto& seat = pc.host.seats.incoming[0] = std::make_unique<Seat>(
        pc.host, session, link::PathFollower::lan(std::move(far), road.address(1), session, key, false));
    seat->access.admitted = true;
    seat->refresh_input();
    start_receiving(pc.host, *seat);

    for (const bool down : {true, false})
        viewer.send_channel(proto::Channel::input, proto::pack<proto::InputEvent>(Key{65, down}));
    EXPECT_TRUE(until([&] { return pc.host.counters.keys == 1; }));
    EXPECT_THAT(seat->held.release(), testing::IsEmpty());
}

}  // namespace
}  // namespace qz::host
