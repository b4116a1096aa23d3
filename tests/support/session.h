// Two PCs with a session between them, in one process: their hosts are real, their people are what the test does.
#pragma once
#include <gmock/gmock.h>

#include "host/commands/commands.h"
#include "host/engine/server.h"
#include "host/engine/turn.h"
#include "host/sessions/opened.h"
#include "host/sessions/packet.h"
#include "lan/settings.h"
#include "platform/random.h"
#include "support/programs.h"
#include "support/run.h"
#include "support/scratch.h"
#include "support/trust.h"

namespace qz::test {

class Workplace {
public:
    Workplace(Loop& loop, Pool& pool, std::string number)
        : host(loop, pool, cfg_, book, DeviceKey(Key32(*platform::random_bytes<32>()))) {
        host.number = std::move(number);
        host.lan.port = lan::configured_lan_port(folder.path());  // which nobody opens
        client = connect_program(Role::Client, &host.programs);
        admin = connect_program(Role::Admin, &host.programs);
        start_turning(host, gate);
    }
    Workplace(const Workplace&) = delete;
    ~Workplace() { drive(host.loop, host.tasks.end()); }

    // What a program here asks of the service.
    template <class C>
    void ask(const std::shared_ptr<qz::Program>& program, C command, std::optional<std::string> scope = {}) {
        host::obey(host, {.command = std::make_shared<ClientCommand>(std::move(command)),
                          .role = program->role,
                          .program = program,
                          .scope = std::move(scope),
                          .attempt = {},
                          .question = {}});
    }

    // As when the PC is restarted: the peers hear of it, and nobody here has sent them away.
    void end_sessions() {
        host.seats.incoming.drop_if([this](host::Seat& seat) { return say_goodbye(host, seat), true; });
    }

    // Signs in at a control server on this machine, and has looked for a nearer one.
    void sign_in(std::uint16_t port) {
        cfg_.control = "localhost:" + std::to_string(port);
        host.relay_certificate = trust_file("relay.cert.der");
        connect_server(host);
        const auto& net = host.net;
        if (!run_until(host.loop, [&] { return host.server.connected() && !net.connecting && !net.searching; }))
            std::abort();
    }

    ScratchDir folder;

private:
    // What the host has left to do with files ends before their folder goes.
    struct Rest {
        ~Rest() { transfer::own_threads_rest(std::chrono::seconds(10)); }
    } rest_;
    host::HostCfg cfg_{.server_name = "localhost",
                       .server_cert = trust_path("control.cert.der"),
                       .server_sign = trust_path("server.ed25519.pub"),
                       .state_dir = folder.path()};

public:
    lifecycle::InstallationGate gate;
    host::RecoveryBook book;
    host::Host host;
    std::shared_ptr<qz::Program> client, admin;  // the programs there
};

// A session of the local network: `viewer` works on `host`. Nobody is let in yet when a password is owed.
struct LanSession {
    host::Seat &viewer, &host;
};
inline LanSession connect(Workplace& viewer, Workplace& host, bool password = false,
                          std::string session = "lan-0123456789abcdef") {
    const asio::ip::address home = asio::ip::make_address("127.0.0.1");
    link::UdpSocket near(viewer.host.loop, {home, 0}), far(host.host.loop, {home, 0});
    const auto near_end = near.local_endpoint(), far_end = far.local_endpoint();
    const Key32 key({1, 2, 3});
    const auto open = [&](Workplace& pc, link::UdpSocket socket, const link::Endpoint& peer, bool is_initiator) {
        auto seat = std::make_unique<host::Seat>(
            pc.host, session, link::PathFollower::lan(std::move(socket), peer, session, key, is_initiator));
        seat->guest.to_password = password;
        host::begin_visit(*seat, password);
        seat->lan = {.peer = peer, .code_confirmed = true, .guard = std::make_shared<PasswordGuard>()};
        seat->guest.guard = seat->lan->guard;
        return seat;
    };
    auto here = open(viewer, std::move(near), far_end, true), there = open(host, std::move(far), near_end, false);
    const LanSession joined{*here, *there};
    here->outgoing_to = "127.0.0.1";
    here->user = viewer.admin->user;
    if (!password) there->guest.stage = host::Guest::inside;
    viewer.host.seats.outgoing.push(std::move(here));
    *host.host.seats.incoming.place_for(session) = std::move(there);
    start_receiving(viewer.host, joined.viewer);
    start_receiving(host.host, joined.host);
    seat_opened(host.host, joined.host);
    seat_opened(viewer.host, joined.viewer);
    return joined;
}

// What is there before the PCs and after them.
struct NoScreen {
    ScratchVariable display{"DISPLAY", {}};
    Loop loop;
};

// `specialist` works on `pc`.
template <class World = NoScreen>
struct TwoPcs : World, testing::Test {
    using World::loop;
    ScratchDir machine;
    ScratchVariable root{"QZ_PLATFORM_ROOT", machine.path()};
    Pool pool;
    Workplace specialist{loop, pool, "111111111"}, pc{loop, pool, "222222222"};

    bool until(const auto& done) { return run_until(loop, done); }
    bool until_told(qz::Program& program, const std::string& text) {
        return until([&] { return testing::Value(texts_to(program), testing::Contains(testing::HasSubstr(text))); });
    }
    void pass(Clock::duration time) {
        advance_clock(time);
        wake_timers(loop);
    }
    // Everything that the specialist's end has sent before has been dealt with.
    void settle(host::Seat& viewer) {
        const auto last = std::to_string(++settled_);
        viewer.path.send_control(proto::control::SpecialistName{last});
        const auto* seat = pc.host.seats.by_session(viewer.session);
        ASSERT_TRUE(until([&] { return seat->peer_name == last; }));
    }
    void forget() {
        for (const auto& program : {specialist.admin, specialist.client, pc.admin, pc.client}) sent_to(*program);
    }

private:
    int settled_ = 0;
};

}  // namespace qz::test
