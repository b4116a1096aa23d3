// PCs of one network dial one of them, whose owner has set a password.
#include "host/sessions/lan_mode.h"

#include "diag/log.h"
#include "host/sessions/access.h"
#include "lan/sockets.h"
#include "lan/trust.h"
#include "support/ports.h"
#include "support/session.h"

namespace qz::host {
namespace {

struct LanModeTest : test::TwoPcs<> {
    test::ScratchVariable port{"QZ_LAN_PORT", std::to_string(test::free_port())};
    const std::string address = "localhost:" + *platform::variable("QZ_LAN_PORT");

    LanModeTest() {
        pc.host.access_hash = *hash_access_password("верный");
        start_lan(pc.host);
    }

    // Whether the specialist there gets as far as to the password.
    bool dial(test::Workplace& from) {
        test::sent_to(*from.admin);
        from.ask(from.admin, command::Connect{address});
        std::string heard;
        EXPECT_TRUE(until([&] {
            for (const auto& text : test::texts_to(*from.admin)) heard = text;
            return !heard.empty();
        }));
        if (heard.starts_with("Введите пароль доступа")) return true;
        EXPECT_EQ(heard, "Сеанс закрыт: Вход ограничен из-за неверных или слишком частых попыток пароля");
        return false;
    }
    // A device that nobody knows gets as far as to the password, and stays there.
    lan::LanSession loiter() {
        const DeviceKey key(Key32(*platform::random_bytes<32>()));
        const lan::LanEvents events(loop);
        const lan::Endpoint pc_address(asio::ip::address_v4::loopback(), pc.host.lan.port);
        auto dial = *lan::LanDial::start(loop, key, "Мимо", pc_address, events);
        auto answer = *test::drive(loop, events.next());
        pass(1s);  // no address may ask more often
        return *dial.finish(std::move(std::get<lan::DialAnswered>(answer)));
    }
    void hang_up(test::Workplace& from) {
        from.ask(from.admin, command::Hangup{from.host.seats.outgoing.first()->session});
        ASSERT_TRUE(until([&] { return pc.host.seats.live_ids().empty(); }));
    }
    void become_known(test::Workplace& from) {
        ASSERT_TRUE(dial(from) && enter(from, "верный"));
        ASSERT_TRUE(until([&] { return lan::is_known_device(pc.folder.path(), from.host.key.public_key()); }));
        hang_up(from);
    }
    // Whether the PC lets him in with this password.
    bool enter(test::Workplace& from, const std::string& password) {
        const auto& viewer = *from.host.seats.outgoing.first();
        const auto* seat = pc.host.seats.by_session(viewer.session);
        test::sent_to(*from.admin);
        from.ask(from.admin, command::Access{viewer.session, SecretText(password)});
        EXPECT_TRUE(until([&] {
            return seat->let_in() ||
                   testing::Value(test::texts_to(*from.admin), testing::Contains("Неверный пароль доступа"));
        }));
        return seat->let_in();
    }
};

TEST_F(LanModeTest, WhoGuessesThePasswordIsShutOutAndNobodyElse) {
    test::Workplace colleague{loop, pool, "333333333"};
    ASSERT_TRUE(dial(specialist));
    for (int i = 0; i < 5; ++i, pass(2s)) EXPECT_FALSE(enter(specialist, "неверный"));
    EXPECT_TRUE(until([&] { return !specialist.host.seats.outgoing.first(); }));
    EXPECT_FALSE(dial(specialist));

    ASSERT_TRUE(dial(colleague));
    EXPECT_TRUE(enter(colleague, "верный"));

    pass(500s);
    EXPECT_FALSE(dial(specialist));
    pass(100s);
    ASSERT_TRUE(dial(specialist));
    EXPECT_TRUE(enter(specialist, "верный"));
}

TEST_F(LanModeTest, DialsWithoutAPasswordKeepNobodyOut) {
    ASSERT_NO_FATAL_FAILURE(become_known(specialist));
    ASSERT_TRUE(dial(specialist));
    for (int i = 0; i < 20; ++i) loiter();
    EXPECT_TRUE(enter(specialist, "верный")) << "who was in before is not pushed out of the line";
    test::Workplace colleague{loop, pool, "333333333"};
    ASSERT_TRUE(dial(colleague));
    EXPECT_TRUE(enter(colleague, "верный"));
}

// His PC has crashed several times, or three others did, or all that he worked on.
TEST_F(LanModeTest, SessionsWithoutARoadKeepNobodyOut) {
    for (int i = 0; i < 5; ++i) {
        ASSERT_TRUE(dial(specialist) && enter(specialist, "верный")) << i;
        specialist.host.seats.outgoing.drop_if([](const Seat&) { return true; });
        test::live(loop, 11s);
    }
    EXPECT_EQ(pc.host.seats.live_ids().size(), 3u);
    test::Workplace colleague{loop, pool, "333333333"};
    ASSERT_TRUE(dial(colleague));
    EXPECT_TRUE(enter(colleague, "верный"));
}

TEST_F(LanModeTest, AVisitWithoutARoadMakesRoomForTheNext) {
    const auto& seats = specialist.host.seats.outgoing;
    const auto newest = [&] {
        std::string session;
        for (const auto& seat : seats) session = seat.session;
        return session;
    };
    for (int i = 0; i < 7; ++i) {
        if (i == 4) pc.host.seats.incoming.drop_if([](const Seat&) { return true; });
        if (i == 4) test::live(loop, 11s);
        const auto last = newest();
        specialist.ask(specialist.admin, command::ConnectWithMode{address, 0});
        ASSERT_TRUE(until([&] { return newest() != last; })) << i;
        pass(1s);
    }
    EXPECT_EQ(std::ranges::distance(seats), 4);
}

TEST_F(LanModeTest, ManyDevicesGuessNoFasterThanOne) {
    ASSERT_NO_FATAL_FAILURE(become_known(specialist));
    for (int i = 0; i < 20; ++i) {
        auto session = loiter();
        session.path.send_control(proto::control::AccessPassword{SecretText("догадка")});
        const auto* seat = pc.host.seats.by_session(session.session_id);
        ASSERT_TRUE(until([&] { return seat->guest.judged; }));
        ASSERT_TRUE(until([&] { return !seat->guest.judged; })) << i;
    }
    auto lucky = loiter();
    lucky.path.send_control(proto::control::AccessPassword{SecretText("верный")});
    const auto& seat = *pc.host.seats.by_session(lucky.session_id);
    ASSERT_TRUE(until([&] { return seat.guest.judged; }));
    ASSERT_TRUE(dial(specialist));
    EXPECT_TRUE(enter(specialist, "верный")) << "a known device waits for nobody";
    EXPECT_FALSE(seat.let_in());
    pass(3s);
    EXPECT_TRUE(until([&] { return seat.let_in(); }));
}

TEST_F(LanModeTest, WhomThePersonSentAwayHasToAsk) {
    const auto comes_back = [&] { return dial(specialist) && enter(specialist, "верный"); };
    ASSERT_TRUE(comes_back());
    hang_up(specialist);
    ASSERT_TRUE(comes_back()) << "he went by himself";

    const auto seat = [&] { return pc.host.seats.by_session(specialist.host.seats.outgoing.first()->session); };
    for (const bool allowed : {false, true}) {
        pc.ask(pc.client, command::Hangup{seat()->session});
        ASSERT_TRUE(until([&] { return specialist.host.seats.outgoing.empty(); }));
        ASSERT_TRUE(dial(specialist));
        forget();
        specialist.ask(specialist.admin, command::Access{seat()->session, SecretText("верный")});
        ASSERT_TRUE(until([&] { return pending_consent(*seat()); }));
        EXPECT_FALSE(seat()->let_in());
        EXPECT_TRUE(until([&] {
            return std::ranges::any_of(test::sent_to(*specialist.admin), [](const ServiceEvent& event) {
                const auto* line = std::get_if<event::Chat>(&event);
                return line && line->text.contains("Ждём разрешения");
            });
        }));
        bool asked = false, has_code = false;
        EXPECT_TRUE(until([&] {
            for (const auto& event : test::sent_to(*pc.client)) {
                asked |= std::holds_alternative<event::ConsentRequest>(event);
                has_code |= asked && std::holds_alternative<event::CheckCode>(event);
            }
            return has_code;
        })) << "the window shows no code that came before the question";
        pc.ask(pc.client, command::ConsentReply{seat()->session, allowed});
        ASSERT_TRUE(until([&] { return allowed ? seat()->ready() : specialist.host.seats.outgoing.empty(); }));
        if (!allowed) ASSERT_TRUE(dial(specialist));
    }
    pc.ask(pc.client, command::Hangup{seat()->session});
    ASSERT_TRUE(until([&] { return specialist.host.seats.outgoing.empty(); }));
    pass(10min);
    EXPECT_TRUE(comes_back());
}

TEST_F(LanModeTest, ANewKeyBringsNobodyBackUnasked) {
    test::Workplace colleague{loop, pool, "333333333"}, other{loop, pool, "444444444"};
    ASSERT_NO_FATAL_FAILURE(become_known(colleague));
    ASSERT_TRUE(dial(specialist) && enter(specialist, "верный"));
    pc.ask(pc.client, command::Hangup{specialist.host.seats.outgoing.first()->session});
    ASSERT_TRUE(until([&] { return specialist.host.seats.outgoing.empty(); }));

    ASSERT_TRUE(dial(other));
    const auto session = other.host.seats.outgoing.first()->session;
    other.ask(other.admin, command::Access{session, SecretText("верный")});
    EXPECT_TRUE(until([&] { return pending_consent(*pc.host.seats.by_session(session)); }));
    ASSERT_TRUE(dial(colleague));
    EXPECT_TRUE(enter(colleague, "верный")) << "whom the PC knows isn't suspected";
}

TEST_F(LanModeTest, NobodyLocksHimselfOut) {
    const auto comes_back = [&] { return dial(specialist) && enter(specialist, "верный"); };
    const auto seat = [&](test::Workplace& from) {
        return pc.host.seats.by_session(from.host.seats.outgoing.first()->session);
    };
    ASSERT_TRUE(comes_back());

    // He ends one session of his by a click through another.
    test::Workplace second{loop, pool, "333333333"};
    ASSERT_TRUE(dial(second) && enter(second, "верный"));
    seat(second)->apply_input(proto::input::Button{1, true, 0, 0});
    pc.ask(pc.client, command::Hangup{seat(specialist)->session});
    ASSERT_TRUE(until([&] { return specialist.host.seats.outgoing.empty(); }));
    EXPECT_TRUE(comes_back());
    second.ask(second.admin, command::Hangup{second.host.seats.outgoing.first()->session});
    ASSERT_TRUE(until([&] { return pc.host.seats.live_ids().size() == 1; }));

    // Nobody is there to answer: that doesn't begin the ten minutes anew.
    pass(2s);
    pc.ask(pc.client, command::Hangup{seat(specialist)->session});
    ASSERT_TRUE(until([&] { return specialist.host.seats.outgoing.empty(); }));
    pass(8min);
    ASSERT_TRUE(dial(specialist));
    specialist.ask(specialist.admin, command::Access{seat(specialist)->session, SecretText("верный")});
    ASSERT_TRUE(until([&] { return pending_consent(*seat(specialist)); }));
    advance_clock(60s);
    pc.ask(pc.client, command::ConsentReply{seat(specialist)->session, false});
    ASSERT_TRUE(until([&] { return specialist.host.seats.outgoing.empty(); }));
    pass(1min);
    EXPECT_TRUE(comes_back());
}

TEST_F(LanModeTest, PressingWithoutPauseKeepsNobodyHere) {
    const auto comes_back = [&] { return dial(specialist) && enter(specialist, "верный"); };
    const auto seat = [&] { return pc.host.seats.by_session(specialist.host.seats.outgoing.first()->session); };
    const auto end = [&] {
        pc.ask(pc.client, command::Hangup{seat()->session});
        return until([&] { return specialist.host.seats.outgoing.empty(); });
    };
    ASSERT_TRUE(comes_back());
    ASSERT_TRUE(until([&] { return seat()->controls(); }));
    seat()->apply_input(proto::input::Key{0x10, true});
    ASSERT_TRUE(end());
    ASSERT_TRUE(comes_back()) << "it may have been his own click";
    EXPECT_FALSE(seat()->controls());
    pass(16s);
    EXPECT_TRUE(until([&] { return seat()->controls(); }));

    seat()->apply_input(proto::input::Key{0x10, true});
    ASSERT_TRUE(end());
    ASSERT_TRUE(comes_back());
    pass(2s);
    ASSERT_TRUE(end());
    ASSERT_TRUE(dial(specialist));
    specialist.ask(specialist.admin, command::Access{seat()->session, SecretText("верный")});
    EXPECT_TRUE(until([&] { return pending_consent(*seat()); }));
}

// He copies the password to type it, and whoever has taken that PC's address says that none is needed.
TEST_F(LanModeTest, WhatTheSpecialistCopiesIsNotForWhoeverAnswersInstead) {
    const DeviceKey before(Key32(*platform::random_bytes<32>()));
    ASSERT_TRUE(lan::remember_device(specialist.folder.path(), "127.0.0.1", before.public_key()));
    ASSERT_TRUE(dial(specialist));
    auto& visit = specialist.host.seats.outgoing.first()->visit;
    visit.by_password = false;
    EXPECT_FALSE(specialist.host.seats.outgoing.first()->meant());
    visit.pressed = true;
    EXPECT_TRUE(specialist.host.seats.outgoing.first()->meant());
}

TEST_F(LanModeTest, WhoIsRefusedOverAndOverIsToldOfOnce) {
    pc.host.access_hash.reset();
    const auto refused = testing::HasSubstr("отклонён запрос: пароль доступа не задан");
    forget();
    for (int i = 0; i < 5; ++i, pass(1s)) {
        specialist.ask(specialist.admin, command::Connect{address});
        ASSERT_TRUE(until_told(*specialist.admin, "на том ПК не задан пароль доступа"));
    }
    EXPECT_THAT(test::texts_to(*pc.client), testing::ElementsAre(refused));
}

TEST_F(LanModeTest, ADialThatWasGivenUpOpensNothing) {
    const auto attempt = std::make_shared<LocalAttempt>(LocalAttempt{.number = 1, .session = {}, .on_cancel = {}});
    std::atomic<bool> found = false;
    forward_log([&](std::string_view text) { found = found || text.starts_with("адрес localhost"); });
    const auto ask = [&](ClientCommand command) {
        obey(specialist.host, {.command = std::make_shared<ClientCommand>(std::move(command)),
                               .role = Role::Admin,
                               .program = specialist.admin,
                               .scope = {},
                               .attempt = attempt,
                               .question = {}});
    };
    ask(command::ConnectAttempt{1, address});
    loop.poll();  // the name is being looked up, if it is not found already
    attempt->cancel();
    ask(command::CancelAttempt{1});
    EXPECT_TRUE(until([&] { return found.load(); }));
    forward_log({});
    loop.poll();
    EXPECT_TRUE(specialist.host.lan.dials.empty() && specialist.host.seats.outgoing.empty());
}

TEST_F(LanModeTest, ASearchOfTheNetworkHoldsNothingUp) {
    specialist.ask(specialist.admin, command::DiscoverLan{});
    specialist.ask(specialist.admin, command::Connect{"["});
    bool found = false, refused = false;
    EXPECT_TRUE(until([&] {
        for (const auto& event : test::sent_to(*specialist.admin)) {
            found |= std::holds_alternative<event::LanHosts>(event);
            refused |= std::holds_alternative<event::Notice>(event);
        }
        return found || refused;
    }));
    EXPECT_FALSE(found);
}

}  // namespace
}  // namespace qz::host
