#include "host/engine/pushes.h"

#include "support/session.h"

namespace qz::host {
namespace {

struct PushesTest : test::TwoPcs<> {
    void call() {
        pc.host.control([](Host& host) {
            return route_push(host, proto::wire::Incoming{.session_id = "s1",
                                                          .specialist_name = "Анна\n123 456 789",
                                                          .specialist_public_id = "987 654 321",
                                                          .needs_allow = true,
                                                          .card = {}});
        });
        ASSERT_TRUE(until([&] { return pc.host.seats.incoming.by_id("s1") != nullptr; }));
    }
};

// The person who is asked goes by the number, and so do the programs.
TEST_F(PushesTest, ANameBringsNoNumberOfItsOwn) {
    call();
    const auto& guest = pc.host.seats.incoming[0]->guest;
    EXPECT_EQ(guest.question, "Q-Zandrel Client\nНомер: 222222222\nПодключается Анна 123 456 789\n987654321");
    EXPECT_EQ(guest.specialist, "987654321");
}

TEST_F(PushesTest, OneWhoAsksAnewTakesNoOtherUserOfHisPcAway) {
    for (const auto& [session, name] : {std::pair("s1", "Анна"), {"s2", "Борис"}, {"s3", "Анна"}})
        pc.host.control([=](Host& host) {
            return route_push(host, proto::wire::Incoming{session, name, "987 654 321", true, {}});
        });
    ASSERT_TRUE(until([&] { return pc.host.seats.by_session("s3"); }));
    EXPECT_FALSE(pc.host.seats.by_session("s1"));
    EXPECT_TRUE(pc.host.seats.by_session("s2"));
}

TEST_F(PushesTest, WhoComesWithThePasswordHasANumberToo) {
    pc.host.access_hash = "set";
    call();
    EXPECT_EQ(pc.host.seats.incoming[0]->guest.specialist, "987654321");
}

// Their names can be read by everybody there, and told to whoever has broken into the server.
TEST_F(PushesTest, LeaveTheSessionsOfTheLocalNetworkAlone) {
    const auto session = test::connect(specialist, pc).host.session;
    const auto says = [&](auto push) { pc.host.control([push](Host& host) { return route_push(host, push); }); };
    says(proto::wire::Incoming{session, "Анна", "987 654 321", true, {}});
    says(proto::wire::Revoke{session, "конец"});
    call();
    const auto* seat = pc.host.seats.incoming.by_id(session);
    EXPECT_TRUE(seat && seat->let_in());
}

TEST_F(PushesTest, TellASpecialistWhomNobodyAnsweredThatHeWasNotRefused) {
    for (const auto waited : {59s, 60s}) {
        auto seat = open_seat(specialist.host, "s1", "222222222");
        seat->visit.stage = Visit::asks_person;
        seat->key_due = Instant::max();
        specialist.host.seats.outgoing.push(std::move(seat));
        pass(waited);
        specialist.host.control([](Host& host) { return route_push(host, proto::wire::Revoke{"s1", "отказано"}); });
        EXPECT_TRUE(until_told(*specialist.admin, waited < 60s ? "отказано" : "не ответили вовремя"));
    }
}

TEST_F(PushesTest, WaitForOneCommandOfEachUserAtMost) {
    for (int i = 0; i < 100; ++i) control_for(pc.host, 1001, [](Host&) { return pause_for(1s); });
    const auto begun = Clock::now();
    call();
    EXPECT_LT(elapsed(begun), 10s);
    EXPECT_GT(pc.host.commands[1001].size(), 50u);
}

}  // namespace
}  // namespace qz::host
