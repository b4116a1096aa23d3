#include "host/commands/commands.h"
#include "support/session.h"

namespace qz::host {
namespace {

using proto::input::Key, proto::input::PointerMove;
using testing::ElementsAre;

// A session whose other end only writes down what arrives.
struct InputTest : test::TwoPcs<> {
    InputTest() {
        const auto home = asio::ip::make_address("127.0.0.1");
        link::UdpSocket near(loop, {home, 0}), far(loop, {home, 0});
        const auto near_end = near.local_endpoint(), far_end = far.local_endpoint();
        const std::string session = "lan-0123456789abcdef";
        const Key32 key({1, 2, 3});
        peer.emplace(link::PathFollower::lan(std::move(far), near_end, session, key, false));
        auto made = std::make_unique<Seat>(specialist.host, session,
                                           link::PathFollower::lan(std::move(near), far_end, session, key, true));
        seat = made.get();
        specialist.host.seats.outgoing.push(std::move(made));
    }
    void send(proto::InputEvent event) { specialist.ask(specialist.admin, command::Input{std::move(event)}); }
    // The next events that arrive, moves by their place and keys by their code.
    std::vector<int> arrived(std::size_t count) {
        std::vector<int> events;
        const auto take = [&]() -> Task<> {
            link::PathPacket packet;
            Bytes plain;
            while (events.size() < count && co_await peer->receive(packet)) {
                const auto opened = peer->take_channel(packet, plain);
                if (!opened || opened->channel != proto::Channel::input) continue;
                const auto event = proto::unpack<proto::InputEvent>(opened->payload).value();
                if (const auto* move = std::get_if<PointerMove>(&event)) events.push_back(move->x);
                if (const auto* key = std::get_if<Key>(&event)) events.push_back(-key->vk);
            }
        };
        test::drive(loop, take());
        return events;
    }

    std::optional<link::PathFollower> peer;
    Seat* seat;
};

TEST_F(InputTest, SendsTheNewestMoveOf16MsAndLetsNothingOvertakeIt) {
    send(PointerMove{1, 0});
    *seat->held_move.last_sent += 1h;  // however slowly this test runs
    for (const std::uint16_t x : {2, 3}) send(PointerMove{x, 0});
    EXPECT_THAT(arrived(1), ElementsAre(1));
    pass(1h + 16ms);
    EXPECT_THAT(arrived(1), ElementsAre(3));
    send(PointerMove{4, 0});
    send(Key{65, true});
    EXPECT_THAT(arrived(2), ElementsAre(4, -65));
}

TEST_F(InputTest, LetsGoOfAKeyThoughAMessageGetsLost) {
    send(Key{65, false});
    send(Key{66, true});
    EXPECT_THAT(arrived(3), ElementsAre(-65, -65, -66));
}

TEST_F(InputTest, GoesNowhereWhenTheSessionItWasMeantForHasEnded) {
    specialist.ask(specialist.admin, command::Input{Key{65, true}}, "ended");
    specialist.ask(specialist.admin, command::Input{Key{66, true}}, seat->session);
    EXPECT_THAT(arrived(1), ElementsAre(-66));
}

}  // namespace
}  // namespace qz::host
