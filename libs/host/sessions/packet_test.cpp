#include "host/sessions/packet.h"

#include "support/rough_road.h"
#include "support/session.h"

namespace qz::host {
namespace {

using proto::input::Key;

// The viewer says only what a test lets it say.
struct PacketTest : test::TwoPcs<> {
    test::RoughRoad road{loop};
    link::UdpSocket near = test::RoughRoad::local_socket(loop), far = test::RoughRoad::local_socket(loop);
    const link::Endpoint far_end = far.local_endpoint();
    const std::string session = "lan-0123456789abcdef";
    const Key32 key{{1, 2, 3}};
    link::PathFollower viewer = link::PathFollower::lan(std::move(near), road.address(0), session, key, true);
    SeatPtr& seat = pc.host.seats.incoming[0] = std::make_unique<Seat>(
        pc.host, session, link::PathFollower::lan(std::move(far), road.address(1), session, key, false));

    PacketTest() {
        road.set_target(1, far_end);
        seat->guest.stage = Guest::inside;
        start_receiving(pc.host, *seat);
    }
};

TEST_F(PacketTest, AKeyWhoseReleaseCameFirstDoesNotStayDown) {
    road.set_faults({.late = 1});  // each message after the next one
    for (const bool down : {true, false})
        viewer.send_channel(proto::Channel::input, proto::pack<proto::InputEvent>(Key{65, down}));
    EXPECT_TRUE(until([&] { return pc.host.counters.keys == 1; }));
    EXPECT_THAT(seat->held.release(), testing::IsEmpty());
}

// What he has left behind would go on for minutes after the person has ended his session.
TEST_F(PacketTest, WhoFloodsThisPcIsHeardLater) {
    for (int i = 0; i < 20; ++i)
        viewer.send_channel(proto::Channel::input,
                            proto::pack<proto::InputEvent>(proto::input::Wheel{INT16_MAX, 0, 0}));
    viewer.send_channel(proto::Channel::control, proto::pack<proto::ControlMessage>(proto::control::HangUp{}));
    const auto ended = [&] { return !seat || seat->over; };
    EXPECT_FALSE(test::live_until(loop, ended, 1s));
    EXPECT_TRUE(test::live_until(loop, ended, 5s));
}

// A forgotten session would never end beside somebody who copies.
TEST_F(PacketTest, CopyingShowsNobodyAtWork) {
    const auto before = seat->last_activity;
    const auto works = [&](proto::Channel channel, const Bytes& payload) {
        viewer.send_channel(channel, payload);
        return test::live_until(loop, [&] { return seat->last_activity > before; }, 500ms);
    };
    EXPECT_FALSE(works(proto::Channel::clipboard, proto::image_held(proto::copy_gone)));
    EXPECT_FALSE(works(proto::Channel::clipboard, proto::text_parts(1, "text")[0]));
    EXPECT_TRUE(works(proto::Channel::input, proto::pack<proto::InputEvent>(Key{65, true})));
}

TEST_F(PacketTest, LostSoundIsRepeatedOnlyToPeersThatPutItInOrder) {
    int heard = 0;
    const auto listen = [&]() -> Task<> {
        Bytes plain;
        for (link::PathPacket packet; co_await viewer.receive(packet);)
            if (const auto opened = viewer.take_channel(packet, plain))
                heard += opened->channel == proto::Channel::sound;
    };
    spawn(loop, "ears", listen());
    const auto lose_one = [&] {
        viewer.send_control(proto::control::SoundWanted{true});
        EXPECT_TRUE(until([&] { return std::exchange(seat->sound_wanted, false); }));
        road.set_faults({.lost = 1});
        send_sound(*seat, as_bytes("sound"));
        test::live(loop, 20ms, 10ms);
        road.set_faults({});
        test::live(loop, 1s, 10ms);
        return std::exchange(heard, 0);
    };
    EXPECT_EQ(lose_one(), 0) << "older ones say nothing of this";
    viewer.send_control(proto::control::TakesRows{picture::most_rows});
    EXPECT_EQ(lose_one(), 1);
}

}  // namespace
}  // namespace qz::host
