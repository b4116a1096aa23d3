// Hours of a PC's life, on a clock that the tests move.
#include "channel/sentences.h"
#include "host/sessions/access.h"
#include "host/sessions/opened.h"
#include "platform/sessions.h"
#include "records/state_files.h"
#include "support/person.h"
#include "support/session.h"

namespace qz::host {
namespace {

using namespace testing;

struct UpkeepTest : test::TwoPcs<> {
    // A server that stays away would end the sessions that came over it.
    UpkeepTest() { pc.host.net.connecting = true; }
    // A specialist whose session came over the server, let in or not.
    Seat& visitor(const std::string& session, bool admitted) {
        auto& seat = *pc.host.seats.incoming.place_for(session) = open_seat(pc.host, session);
        seat->guest.stage = admitted ? Guest::inside : Guest::asks_person;
        seat->guest.asked_at = Clock::now();
        return *seat;
    }
    // One who has a road as well.
    Seat& guest(const std::string& session) {
        auto [viewer, host] = test::connect(specialist, pc, false, session);
        viewer.lan.reset();
        host.lan.reset();
        viewer.guest.rights = host.guest.rights = proto::policy::control;  // there is no desktop to share
        return host;
    }
    void setting(const char* file, const char* value) { secure_state::write(pc.folder / file, value).value(); }
    void live(Clock::duration time) { test::live(loop, time, 500ms); }
};

TEST_F(UpkeepTest, AnIdleSessionEndsAfterAWarning) {
    auto& seat = guest("s1");
    visitor("s2", false).guest.asked_at = Clock::now() + 1h;
    live(1s);
    forget();
    pass(13min);
    live(1s);
    EXPECT_THAT(test::texts_to(*pc.client), IsEmpty());
    pass(1min);
    live(1s);
    EXPECT_THAT(test::texts_to(*pc.client), ElementsAre("Сеанс бездействует: через минуту он закроется"));
    seat.note_activity();
    pass(14min);
    live(1s);
    EXPECT_THAT(test::texts_to(*pc.client), ElementsAre("Сеанс бездействует: через минуту он закроется"));
    pass(1min);
    live(1s);
    EXPECT_THAT(test::texts_to(*pc.client), ElementsAre("Сеанс закрыт"));
    EXPECT_FALSE(pc.host.seats.by_session("s1"));
    ASSERT_TRUE(pc.host.seats.by_session("s2"));
    admit(pc.host, *pc.host.seats.by_session("s2"), 15);
    live(1s);
    EXPECT_TRUE(pc.host.seats.by_session("s2")) << "he has only just come in";

    setting("idle_min", "1");
    forget();
    pass(5s);
    live(500ms);
    EXPECT_THAT(test::texts_to(*pc.client), IsEmpty()) << "he works on";

    setting("idle_min", "0");
    guest("s3");
    pass(24h);
    live(1s);
    EXPECT_TRUE(pc.host.seats.by_session("s3"));
}

TEST_F(UpkeepTest, WhatTheServicesSayByThemselvesKeepsNoIdleSessionOpen) {
    setting("idle_min", "1");
    const auto session = test::connect(specialist, pc).host.session;
    settle(*specialist.host.seats.outgoing.first());
    for (int i = 0; i < 7; ++i) {
        if (auto* viewer = specialist.host.seats.outgoing.first())
            viewer->path.send_control(proto::control::KeyFrameRequest{});
        pass(10s);
        live(500ms);
    }
    EXPECT_FALSE(pc.host.seats.by_session(session));
    const auto told = test::sent_to(*specialist.admin);
    EXPECT_TRUE(std::ranges::any_of(told, [](const auto& event) {
        const auto* line = std::get_if<event::Chat>(&event);
        return line && line->text == sentence::idle;
    })) << "the specialist may only have been reading";
}

TEST_F(UpkeepTest, EverybodyWhoComesToTheScreenGetsAWindow) {
    const auto window = machine / "programs/Q-Zandrel/q-zandrel-client", opened = machine / "opened";
    test::write_text(window, "#!/bin/sh\necho >> " + opened.string() + "\n");
    permissions(window, std::filesystem::perms::owner_all);
    pc.client->outbox->close();
    pc.admin->outbox->close();
    visitor("s1", true);
    for (std::uint64_t logon = 1; logon <= 2; ++logon) {
        const platform::Session session{.user = geteuid(), .logon = logon, .environment = {{"DISPLAY", ":5"}}};
        ASSERT_TRUE(platform::set_sessions({&session, 1}));
        EXPECT_TRUE(until([&] { return test::read_text(opened).size() == logon; }));
        test::leave_the_screen();
        live(2s);
    }
}

TEST_F(UpkeepTest, WhoNeverGivesThePasswordHoldsNoPlaceForEver) {
    test::connect(specialist, pc, true);
    live(4min);
    EXPECT_TRUE(pc.host.seats.incoming[0]) << "he may have to ask for it";
    live(62s);
    EXPECT_FALSE(pc.host.seats.incoming[0]);
    EXPECT_TRUE(until([&] { return live(500ms), specialist.host.seats.outgoing.empty(); }));
}

TEST_F(UpkeepTest, AQuestionStandsFor75Seconds) {
    visitor("s1", false);
    pass(74s);
    live(500ms);
    EXPECT_TRUE(pc.host.seats.by_session("s1"));
    live(1s);
    EXPECT_FALSE(pc.host.seats.by_session("s1"));
}

TEST_F(UpkeepTest, TheRecordingEndsWithItsSession) {
    const auto joined = test::connect(specialist, pc);
    visitor("s2", true);
    joined.viewer.path.send_control(proto::control::RecordingNotice{true});
    ASSERT_TRUE(until_told(*pc.client, "Сеанс записывается"));
    live(1s);
    pc.ask(pc.client, command::Hangup{joined.host.session});
    live(1s);
    EXPECT_THAT(test::texts_to(*pc.client), Contains("Запись сеанса остановлена"));
}

TEST_F(UpkeepTest, ThePcIsLockedAfterItsLastSession) {
    setting("lock_on_end", "1");
    auto &one = visitor("s1", true), &other = visitor("s2", true);
    live(1s);
    forget();
    one.over = true;
    live(1s);
    EXPECT_THAT(test::texts_to(*pc.client), ElementsAre("Сеанс закрыт"));
    other.over = true;
    live(1s);
    EXPECT_TRUE(until_told(*pc.client, "ПК не заблокирован после сеанса"));
}

TEST_F(UpkeepTest, ASilentPeerOfTheLocalNetworkIsGivenThreeMinutes) {
    test::connect(specialist, pc);
    live(60s);
    ASSERT_TRUE(pc.host.seats.incoming[0] && !specialist.host.seats.outgoing.empty());
    forget();
    specialist.host.seats.outgoing.drop_if([](const Seat&) { return true; });
    live(170s);
    EXPECT_TRUE(pc.host.seats.incoming[0]);
    live(30s);
    EXPECT_FALSE(pc.host.seats.incoming[0]);
    EXPECT_THAT(test::texts_to(*pc.client), Contains("Сеанс закрыт"));
}

TEST_F(UpkeepTest, APictureThatDoesNotComeIsAskedForTenTimes) {
    const auto joined = test::connect(specialist, pc);  // there is no screen
    live(16s);
    EXPECT_LT(joined.viewer.video_in.first_requests, 10);
    forget();
    live(30s);
    EXPECT_EQ(joined.viewer.video_in.first_requests, 10);
    EXPECT_THAT(test::texts_to(*specialist.admin), ElementsAre("Удалённый ПК сейчас не показывает экран"));
}

TEST_F(UpkeepTest, NoPictureIsMissedBeforeThePassword) {
    // He was let in before; what he knows from that session opens nothing after it.
    test::connect(specialist, pc, false, "before");
    live(2s);
    specialist.ask(specialist.admin, command::Hangup{"before"});
    ASSERT_TRUE(until([&] { return !pc.host.seats.by_session("before"); }));

    const auto joined = test::connect(specialist, pc, true);
    live(1s);
    forget();
    live(1min);
    EXPECT_THAT(test::texts_to(*specialist.admin), IsEmpty());
    EXPECT_THAT(test::texts_to(*pc.client), IsEmpty());
    queue_bound_access(joined.viewer, SecretText("open barley"));
    flush_access_early(specialist.host, joined.viewer);
    live(1min);
    EXPECT_THAT(test::texts_to(*specialist.admin), ElementsAre("Неверный пароль доступа"));
}

TEST_F(UpkeepTest, APersonWithoutAWindowGetsOne) {
    const platform::Session session{.id = 3, .user = geteuid(), .environment = {{"DISPLAY", ":7"}}};
    ASSERT_TRUE(platform::set_sessions(std::array{session}));
    const auto program = machine / "programs/Q-Zandrel/q-zandrel-client", seen = machine / "seen";
    test::write_text(program, fmt::format("#!/bin/sh\necho $DISPLAY >> '{}'\n", seen.native()));
    std::filesystem::permissions(program, std::filesystem::perms(0755));

    visitor("s1", false);
    live(2s);
    EXPECT_EQ(test::read_text(seen), "") << "he has one";
    pc.client->user = geteuid() + 1;  // who is logged on elsewhere
    ASSERT_TRUE(until([&] { return live(1s), !test::read_text(seen).empty(); }));
    live(5s);
    EXPECT_EQ(test::read_text(seen), ":7\n");
    ASSERT_TRUE(until([&] { return live(1s), test::read_text(seen) == ":7\n:7\n"; })) << "it may have been ended";
}

// He may have ended it himself.
TEST_F(UpkeepTest, WhomThePersonLetInOnlyLooksWhileSheHasNoWindow) {
    auto& let_in = guest("s1");
    auto& owner = guest("s2");
    owner.guest.by_password = true;
    const platform::Session session{.id = 3, .user = geteuid(), .environment = {{"DISPLAY", ":7"}}};
    ASSERT_TRUE(platform::set_sessions(std::array{session}));
    const auto hands = [&] { return std::pair(let_in.controls(), owner.controls()); };
    pc.client->user = geteuid() + 1;
    live(2s);
    EXPECT_EQ(hands(), std::pair(true, true)) << "none is installed";
    test::write_text(machine / "programs/Q-Zandrel/q-zandrel-client", "#!/bin/sh\n");
    live(5s);
    EXPECT_EQ(hands(), std::pair(false, true));
    pc.client->user = geteuid();
    live(3s);
    EXPECT_EQ(hands(), std::pair(true, true));
}

TEST_F(UpkeepTest, AGuestHearsThatHeMayGoOnAlsoWhenThePersonHasSignedInAnew) {
    guest("s1");
    test::write_text(machine / "programs/Q-Zandrel/q-zandrel-client", "#!/bin/sh\n");
    const auto heard = [&] { return specialist.host.seats.by_session("s1")->chat.history.back().text; };
    platform::Session session{.id = 3, .user = geteuid(), .environment = {{"DISPLAY", ":7"}}};
    ASSERT_TRUE(platform::set_sessions(std::array{session}));
    pc.client->user = geteuid() + 1;  // her window has gone before her desktop
    live(2s);
    ASSERT_THAT(heard(), HasSubstr("вы только смотрите"));
    ASSERT_TRUE(platform::set_sessions(std::array{platform::Session{.id = 4}}));  // the sign-in screen
    live(2s);
    session.logon = 2;
    pc.client->user = geteuid();
    ASSERT_TRUE(platform::set_sessions(std::array{session}));
    live(2s);
    EXPECT_THAT(heard(), HasSubstr("работайте дальше"));
}

TEST_F(UpkeepTest, AnInstallerWaitsForTheEndOfTheSessions) {
    std::optional<bool> yields;
    const auto ask = [&] {
        yields.reset();
        pc.gate.request_seal(7, [&](bool answer) {
            yields = answer;
            return true;
        });
        return until([&] { return yields.has_value(); });
    };
    auto& seat = visitor("s1", true);
    ASSERT_TRUE(ask());
    EXPECT_EQ(yields, false);
    seat.over = true;
    live(1s);
    for (int calls = 0; calls < 10; ++calls) {  // each for a minute
        auto& call = visitor("nobody answers", false);
        live(1s);
        ASSERT_TRUE(ask());
        EXPECT_EQ(yields, false);
        pass(1min);
        live(1s);
        call.over = true;
        live(1s);
    }
    visitor("nobody answers", false);
    visitor("a stranger", false).guest = {};
    ASSERT_TRUE(ask());
    EXPECT_EQ(yields, true);
    EXPECT_TRUE(pc.gate.sealed());
}

}  // namespace
}  // namespace qz::host
