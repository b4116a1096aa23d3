// A session that the control node brokers and the relay carries, between two hosts.
#include "host/sessions/access.h"
#include "host/sessions/control.h"
#include "host/sessions/feeds.h"
#include "servers/control_node.h"
#include "support/display.h"
#include "support/session.h"
#include "support/trust.h"

using namespace qz;
namespace wire = proto::wire;

namespace {

struct ScreenAndServers {
    test::Display display{640, 480};
    Loop loop;
    servers::Exchange exchange{loop};
    servers::ControlNode node{loop, exchange};
};

struct RelayedTest : test::TwoPcs<ScreenAndServers> {
    test::ScratchVariable no_direct_road{"QZ_FORCE_RELAY", "1"};

    void sign_in(test::Workplace& place) {
        auto& host = place.host;
        const link::DeviceSigner device{host.key.public_key(), [&host](ByteView message) -> Result<Bytes> {
                                            const auto signature = *host.key.sign_raw(message);
                                            return Bytes(signature.begin(), signature.end());
                                        }};
        proto::PublicKey server_key;
        std::ranges::copy(test::trust_file("server.ed25519.pub"), server_key.begin());
        host.server = *test::drive(loop, link::ControlLink::open(device, node.address(), "localhost",
                                                                 test::trust_file("control.cert.der"), server_key));
        host.relay_certificate = test::trust_file("relay.cert.der");
        const auto registered = test::drive(loop, host.server.call(wire::Register{device.public_key, "pc"}));
        host.number = std::get<wire::Registered>(*registered).public_id;
        const auto greeting = device.sign(as_bytes("qzandrel-hello-v1" + host.number));
        ASSERT_TRUE(test::drive(loop, host.server.call(wire::Hello{host.number, *greeting})));
        ASSERT_TRUE(test::drive(loop, host.server.heartbeat(host.access_hash.has_value(), 0)));
        host.tasks.spawn("pushes", follow(host));
    }
    // What the server tells is about the one session.
    static Task<> follow(host::Host& host) {
        while (auto push = co_await host.server.next_push()) {
            if (const auto* asked = std::get_if<wire::Incoming>(&*push)) {
                auto& access = ensure_in(host, asked->session_id)->access;
                access.awaiting_password = access.password_required = true;
                continue;
            }
            auto* seat = host.seats.incoming[0] ? host.seats.incoming[0].get() : host.seats.outgoing.first();
            if (const auto* relayed = std::get_if<wire::RelayData>(&*push)) {
                on_relayed(host, *seat, relayed->body);
                continue;
            }
            const auto serial = seat->serial;
            const auto outcome = co_await seat->path.on_wire(std::move(*push));
            if ((seat = host.seats.by_serial(serial))) on_path(host, *seat, outcome);
        }
    }
    host::Seat& call() {
        const auto answer = test::drive(loop, specialist.host.server.connect_named(pc.host.number, "Анна"));
        auto seat = open_seat(specialist.host, std::get<wire::SessionOpened>(*answer).session_id);
        auto& viewer = *seat;
        viewer.outgoing_to = pc.host.number;
        specialist.host.seats.outgoing.push(std::move(seat));
        start_receiving(specialist.host, viewer);
        return viewer;
    }
};

TEST_F(RelayedTest, ThePasswordOpensThePictureOverTheRelay) {
    pc.host.access_hash = *hash_access_password("верный");
    sign_in(specialist);
    sign_in(pc);
    auto& viewer = call();

    // Entered while there is no path yet.
    queue_bound_access(viewer, SecretText("верный"));
    auto& host = pc.host.seats.incoming[0];
    EXPECT_TRUE(until([&] {
        flush_access_early(specialist.host, viewer);
        return host && host->access.admitted;
    }));
    EXPECT_TRUE(viewer.access.access_sent);

    test::Visitor person;
    EXPECT_TRUE(until([&] { return viewer.video_in.frames > 0; }));
    EXPECT_TRUE(host->path.video_writer());
    for (std::uint32_t colour = 0; colour < 5; ++colour) {
        const auto before = viewer.video_in.frames;
        person.fill(0, 0, 640, 480, 0x303030 * colour);
        EXPECT_TRUE(until([&] { return viewer.video_in.frames > before; }));
    }
    EXPECT_FALSE(host->video_out.needs_key);
    EXPECT_GT(host->quality.offered, 0);
    EXPECT_GE(viewer.quality.received, host->quality.offered);
}

}  // namespace
