// Sessions that the control server brokers, between two hosts on a clock that the tests move.
#include "diag/log.h"
#include "host/sessions/opened.h"
#include "host/sessions/sent_away.h"
#include "lan/trust.h"
#include "link/video_writer.h"
#include "proto/pc_number.h"
#include "records/state_files.h"
#include "servers/control_node.h"
#include "state/policies.h"
#include "support/display.h"
#include "support/session.h"

using namespace testing;
using namespace qz;
using host::Seat;

namespace {

struct ScreenAndServers {
    test::Display display{640, 480};
    Loop loop;
    servers::Exchange exchange{loop};
    servers::ControlNode node{loop, exchange};
};

struct ServerSession : test::TwoPcs<ScreenAndServers> {
    void SetUp() override {
        specialist.sign_in(node.address().port());
        pc.sign_in(node.address().port());
        forget();
    }
    // What the server knows of a PC.
    servers::Device& device(const test::Workplace& place) {
        return exchange.devices.with_key(place.host.key.public_key());
    }
    void set_password(const std::string& password) {
        pc.ask(pc.client, command::SetAccessPassword{SecretText(password)});
        ASSERT_TRUE(until([&] { return device(pc).password_set; }));
    }
    // The session as each end has it; null when it is not open there.
    Seat* viewer() { return specialist.host.seats.outgoing.first(); }
    Seat* host(int place = 0) { return pc.host.seats.incoming[place].get(); }
    bool sees() { return viewer() && viewer()->video_in.frames > 0; }

    void call() {
        specialist.ask(specialist.admin, command::Connect{pc.host.number});
        ASSERT_TRUE(until([&] { return viewer(); }));
    }
    void open_by_password() {
        if (!device(pc).password_set) set_password("верный пароль");
        call();
        specialist.ask(specialist.admin, command::Access{viewer()->session, SecretText("верный пароль")});
        ASSERT_TRUE(until([&] { return sees(); }));
    }
    void open_by_consent() {
        call();
        pc.ask(pc.client, command::ConsentReply{question(), true});
        ASSERT_TRUE(until([&] { return sees(); }));
    }
    bool heard_in_chat(std::string_view text) {
        return std::ranges::any_of(test::sent_to(*specialist.admin), [&](const ServiceEvent& event) {
            const auto* line = std::get_if<event::Chat>(&event);
            return line && line->text.contains(text);
        });
    }
    bool comes(auto done, Clock::duration limit) { return test::live_until(loop, done, limit); }
    // What the person at the PC is asked; the session's id.
    std::string question() {
        std::string session;
        EXPECT_TRUE(until([&] {
            for (const auto& event : test::sent_to(*pc.client))
                if (const auto* asked = std::get_if<event::ConsentRequest>(&event)) session = asked->session;
            return !session.empty();
        }));
        return session;
    }
};

TEST_F(ServerSession, ThePersonAllowsIt) {
    specialist.ask(specialist.admin, command::ClaimName{"Анна"});
    call();
    const auto session = question();
    EXPECT_THAT(host()->guest.question, HasSubstr("Подключается Анна\n"));
    EXPECT_FALSE(host()->let_in());
    pc.ask(pc.client, command::ConsentReply{session, true});
    EXPECT_TRUE(until([&] { return sees(); }));

    specialist.ask(specialist.admin, command::Hangup{session});
    EXPECT_TRUE(until([&] { return !host(); }));
    EXPECT_THAT(test::texts_to(*pc.client), Contains(HasSubstr("Сеанс закрыт")));
}

TEST_F(ServerSession, ThePersonMayRefuseOrStaySilent) {
    call();
    pc.ask(pc.client, command::ConsentReply{question(), false});
    EXPECT_TRUE(until([&] { return !viewer() && !host(); }));
    EXPECT_THAT(test::texts_to(*pc.client), Not(Contains("сеанс не найден")));
    call();
    question();
    EXPECT_FALSE(comes([&] { return !host(); }, 70s));
    EXPECT_TRUE(comes([&] { return !host() && !viewer(); }, 10s));
}

// With some servers nobody can compare a code before the answer.
TEST_F(ServerSession, TheKeyIsAgreedBeforeTheAnswerOrAfterIt) {
    for (const bool by_password : {false, true})
        for (const bool late : {false, true}) {
            SCOPED_TRACE(fmt::format("password {}, late {}", by_password, late));
            exchange.sessions.late_keys = late;
            if (by_password) {
                ASSERT_NO_FATAL_FAILURE(open_by_password());
            } else {
                call();
                const auto session = question();
                test::live(loop, 50s);
                ASSERT_TRUE(viewer()) << "people take their time";
                EXPECT_EQ(host()->open(), !late);
                pc.ask(pc.client, command::ConsentReply{session, true});
                ASSERT_TRUE(until([&] { return sees(); }));
            }
            EXPECT_TRUE(until([&] { return host()->code_announced && viewer()->code_announced; }));
            EXPECT_EQ(host()->path.proof()->code, viewer()->path.proof()->code);
            specialist.ask(specialist.admin, command::Hangup{viewer()->session});
            ASSERT_TRUE(until([&] { return !host(); }));
            forget();
        }
}

// Each reason to turn a specialist away without asking anybody.
TEST_F(ServerSession, SomeMayNotEvenAsk) {
    const struct {
        const char *file, *content;
        bool password;
        const char* reason;
    } cases[] = {
        {"access_mode", "2", false, "вход без пароля выключен"},
        {"allowed.txt", "123456789", true, "этот номер не в списке разрешённых"},
        {"lan-only", "on", true, "разрешён только вход из локальной сети"},
    };
    for (const auto& test : cases) {
        secure_state::write(pc.folder / test.file, test.content).value();
        pc.host.access_hash = test.password ? std::optional<std::string>("hash") : std::nullopt;
        pc.host.repeats = {};  // or the next refusal is only counted
        specialist.ask(specialist.admin, command::Connect{pc.host.number});
        EXPECT_TRUE(until_told(*pc.client, fmt::format("отклонено: {}", test.reason))) << test.reason;
        EXPECT_TRUE(until_told(*specialist.admin, "Сеанс закрыт: другая сторона завершила сеанс"));
        EXPECT_TRUE(until([&] { return !viewer() && !host(); }));
        std::filesystem::remove(pc.folder / test.file);
    }
}

TEST_F(ServerSession, WhoIsRefusedTakesNobodysPlace) {
    set_password("верный пароль");
    secure_state::write(pc.folder / "allowed.txt", "123456789").value();
    for (int i = 0; i < 3; ++i) {
        auto& seat = pc.host.seats.incoming[i] = open_seat(pc.host, std::to_string(i));
        seat->guest.requester = "id:1";  // of several such guests one gives way at once
    }
    call();
    EXPECT_TRUE(until_told(*pc.client, "этот номер не в списке разрешённых"));
    EXPECT_EQ(host(0)->session, "0");
}

TEST_F(ServerSession, WithoutAWindowNobodyIsAskedIfTheOwnerWantsItSo) {
    secure_state::write(pc.folder / "access_mode", "1").value();
    std::erase(pc.host.programs, pc.client);
    call();
    EXPECT_TRUE(until_told(*specialist.admin, "Сеанс закрыт"));
    pc.admin->consent = true;
    call();
    EXPECT_TRUE(until([&] { return host() && host()->guest.stage == host::Guest::asks_person; }));
}

TEST_F(ServerSession, OneWhoAsksAgainReplacesHisQuestion) {
    call();
    const auto first = question();
    specialist.ask(specialist.admin, command::ConnectWithMode{pc.host.number, 0});
    EXPECT_NE(question(), first);
    EXPECT_TRUE(until([&] { return !pc.host.seats.by_session(first) && !specialist.host.seats.by_session(first); }));
    EXPECT_TRUE(viewer());
}

// Six of them call all the time, and know nothing that lets them in. Many more can't push out a device that was in
// before.
TEST_F(ServerSession, StrangersWhoKeepCallingKeepNobodyOut) {
    int calls = 0;
    for (const bool by_password : {false, true}) {
        if (by_password) set_password("верный пароль");
        const auto strangers_call = [&](int times) {
            for (int i = 0; i < times; ++i)
                device(pc).tell({proto::wire::Incoming{std::to_string(++calls),
                                                       "Мимо",
                                                       std::to_string(900'000'000 + calls % (by_password ? 40 : 6)),
                                                       true,
                                                       {}}});
            ASSERT_TRUE(until([&] { return pc.host.seats.by_session(std::to_string(calls)); }));
        };
        device(pc).tell(proto::wire::Incoming{"first", "Анна", "800000000", true, {}});
        const auto first = by_password ? "" : question();
        strangers_call(30);
        call();
        const auto known = [&] {
            const auto* seat = pc.host.seats.by_session(viewer()->session);
            return seat && (seat->guest.known || !by_password);
        };
        ASSERT_TRUE(until(known));
        strangers_call(60);
        ASSERT_TRUE(until([&] { return pc.host.seats.by_session(viewer()->session); }));
        EXPECT_EQ(pc.host.seats.by_session(first) != nullptr, !by_password) << "somebody reads it right now";
        if (by_password)
            specialist.ask(specialist.admin, command::Access{viewer()->session, SecretText("верный пароль")});
        else
            pc.ask(pc.client, command::ConsentReply{viewer()->session, true});
        EXPECT_TRUE(until([&] { return sees(); }));
        EXPECT_TRUE(until([&] { return lan::is_known_device(pc.folder.path(), specialist.host.key.public_key()); }));
        specialist.ask(specialist.admin, command::Hangup{viewer()->session});
        ASSERT_TRUE(until([&] { return !viewer() && pc.host.seats.live_ids().empty(); }));
    }
}

TEST_F(ServerSession, APasswordThatTheServerRefusesToPassOnIsNotSentOverAndOver) {
    set_password("верный пароль");
    call();
    ASSERT_TRUE(until([&] { return viewer()->open() && host()->open(); }));
    node.refusal = "занят";
    int refused = 0;
    forward_log([&](std::string_view text) { refused += text.starts_with("пароль доступа не ушёл через сервер: "); });
    specialist.ask(specialist.admin, command::Access{viewer()->session, SecretText("верный пароль")});
    test::live(loop, 3s);
    forward_log({});
    EXPECT_THAT(refused, AllOf(Ge(1), Le(4)));
    node.refusal.clear();
    pass(1s);
    EXPECT_TRUE(until([&] { return host()->let_in(); }));
}

TEST_F(ServerSession, ThePasswordOpensThePictureOverTheRelay) {
    const test::ScratchVariable no_direct_road{"QZ_FORCE_RELAY", "1"};
    set_password("верный пароль");
    call();
    // Entered while there is no path yet.
    specialist.ask(specialist.admin, command::Access{viewer()->session, SecretText("верный пароль")});
    EXPECT_TRUE(until([&] { return host() && host()->let_in(); }));

    test::Visitor person;
    EXPECT_TRUE(until([&] { return sees(); }));
    EXPECT_TRUE(host()->path.relayed());
    for (std::uint32_t colour = 0; colour < 5; ++colour) {
        const auto before = viewer()->video_in.frames;
        person.fill(0, 0, 640, 480, 0x303030 * colour);
        EXPECT_TRUE(until([&] { return viewer()->video_in.frames > before; }));
    }
    EXPECT_FALSE(host()->path.video_writer()->figures().need_key);
    EXPECT_GT(viewer()->quality.received, 0u);
}

TEST_F(ServerSession, TheSpecialistGetsInAgainUnasked) {
    call();
    pc.ask(pc.client, command::ConsentReply{question(), true});
    const auto& keys = specialist.host.book.link_keys;
    ASSERT_TRUE(until([&] { return !keys.empty(); }));
    specialist.ask(specialist.admin, command::ConnectWithMode{pc.host.number, 0});
    EXPECT_TRUE(until([&] { return host(1) && host(1)->let_in(); }));
    EXPECT_EQ(host(1)->guest.rights, host(0)->guest.rights) << "he gets no further than in the first session";
    EXPECT_TRUE(until([&] { return host(1)->watched(); })) << "the server has heard of the consent";

    pc.ask(pc.client, command::Hangup{host(0)->session});  // the person knows of no other yet
    ASSERT_TRUE(until([&] { return !viewer(); }));
    EXPECT_FALSE(host(1));
    call();
    question();
    test::live(loop, 2s);
    EXPECT_FALSE(host()->let_in());
}

TEST_F(ServerSession, WhomThePersonSentAwayHasToAsk) {
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    pc.ask(pc.client, command::Hangup{host()->session});
    ASSERT_TRUE(until([&] { return !viewer(); }));
    ASSERT_TRUE(until([&] { return std::filesystem::exists(pc.folder / "sent-away.bin"); }));
    pc.host.sent_away.clear();  // an update waited for this
    recall_sent_away(pc.host);
    call();
    specialist.ask(specialist.admin, command::Access{viewer()->session, SecretText("верный пароль")});
    const auto session = question();
    EXPECT_FALSE(host()->let_in());
    pc.ask(pc.client, command::ConsentReply{session, true});
    EXPECT_TRUE(until([&] { return sees(); }));
}

TEST_F(ServerSession, ComesBackAfterThePcHasRestarted) {
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    const auto restart = [&] {
        specialist.ask(specialist.admin, command::Reboot{});
        pc.end_sessions();
        return until([&] { return !viewer(); });
    };
    specialist.ask(specialist.admin, command::PinMonitor{0});
    specialist.ask(specialist.admin, command::TunnelOpen{50123, "127.0.0.1", 80});
    ASSERT_TRUE(restart());
    EXPECT_FALSE(comes([&] { return viewer(); }, 10s)) << "no PC is as quick as that";
    node.answers_later = 200ms;
    ASSERT_TRUE(comes([&] { return viewer(); }, 30s));
    node.answers_later = {};
    ASSERT_TRUE(until([&] { return sees(); }));
    EXPECT_TRUE(comes([&] { return host()->video_out.feed.screen == 0; }, 10s)) << "as he had pinned it";
    EXPECT_EQ(specialist.host.forwards.list().at(0).session, viewer()->session);

    ASSERT_TRUE(restart());
    node.stop();
    const auto given_up = [&] { return Value(test::texts_to(*specialist.admin), Contains("ПК не поднялся")); };
    EXPECT_FALSE(comes(given_up, 150s)) << "some PCs take long";
    EXPECT_TRUE(comes(given_up, 30s));
}

TEST_F(ServerSession, APcThatDoesNotRestartStaysInItsSession) {
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    const auto session = viewer()->session;
    specialist.ask(specialist.admin, command::Reboot{});
    test::live(loop, 190s);
    const auto texts = test::texts_to(*specialist.admin);
    EXPECT_THAT(texts, Contains(HasSubstr("ПК не перезагрузился")));
    EXPECT_THAT(texts, Not(Contains(HasSubstr("не поднялся"))));
    EXPECT_TRUE(viewer() && viewer()->session == session);
}

TEST_F(ServerSession, BothWindowsComeBackAfterThePcHasRestarted) {
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    specialist.ask(specialist.admin, command::ConnectWithMode{pc.host.number, 0});
    const auto both = [&] { return host(0) && host(1) && host(0)->watched() && host(1)->watched(); };
    ASSERT_TRUE(until(both));
    test::live(loop, 2s);
    specialist.ask(specialist.admin, command::Hangup{viewer()->session});
    specialist.ask(specialist.admin, command::ConnectWithMode{pc.host.number, 0});
    ASSERT_TRUE(until(both)) << "the one that was let in by the password is closed by now";
    test::live(loop, 2s);
    specialist.ask(specialist.admin, command::Reboot{});
    pc.end_sessions();
    ASSERT_TRUE(until([&] { return !viewer(); }));
    const auto& seats = specialist.host.seats.outgoing;
    EXPECT_TRUE(comes([&] { return std::ranges::distance(seats) == 2; }, 60s));
    EXPECT_TRUE(until(both));
}

TEST_F(ServerSession, APcThatStaysOffHoldsUpNoOther) {
    test::Workplace other(loop, pool, "333333333");
    other.sign_in(node.address().port());
    other.ask(other.client, command::SetAccessPassword{SecretText("верный пароль")});
    ASSERT_TRUE(until([&] { return device(other).password_set; }));
    specialist.ask(specialist.admin, command::Connect{other.host.number});
    ASSERT_TRUE(until([&] { return viewer(); }));
    const auto first = viewer()->session;
    specialist.ask(specialist.admin, command::Access{first, SecretText("верный пароль")});
    ASSERT_TRUE(until([&] { return sees(); }));
    specialist.ask(specialist.admin, command::Reboot{});
    other.end_sessions();
    ASSERT_TRUE(until([&] { return !viewer(); }));
    device(other).pushes.reset();

    ASSERT_NO_FATAL_FAILURE(open_by_password());
    specialist.ask(specialist.admin, command::Reboot{});
    pc.end_sessions();
    ASSERT_TRUE(until([&] { return !viewer(); }));
    EXPECT_TRUE(comes([&] { return viewer() && viewer()->outgoing_to == proto::digits9(pc.host.number); }, 60s));
}

TEST_F(ServerSession, ACallThatTheServerLeftInTheMiddleEndsSoon) {
    call();
    ASSERT_FALSE(viewer()->open());
    node.stop();
    node.start();
    EXPECT_TRUE(comes(
        [&] { return Value(test::texts_to(*specialist.admin), Contains(HasSubstr("Подключитесь ещё раз"))); }, 12s));
    EXPECT_FALSE(viewer());
}

// Nobody can tell the specialist: the PC has forgotten the call, and so has the server.
TEST_F(ServerSession, ACallEndsThoughThePcNeverCameToTheRelay) {
    exchange.sessions.roads = {.lost = 1};
    set_password("верный пароль");
    call();
    ASSERT_TRUE(until([&] { return viewer()->open() && host() && host()->open(); }));
    test::live(loop, 500ms);
    pc.host.seats.incoming.drop_if([](const Seat&) { return true; });
    ASSERT_TRUE(comes([&] { return !viewer() || viewer()->usable(); }, 30s));
    ASSERT_TRUE(viewer());
    device(specialist).pushes.reset();
    exchange.sessions.on(device(pc), proto::wire::Hangup{viewer()->session});
    test::live(loop, 5min, 1s);
    EXPECT_TRUE(viewer()) << "he may have to ask for the password";
    EXPECT_TRUE(test::live_until(loop, [&] { return !viewer(); }, 5min, 1s));
}

// Who takes his time is no enemy.
TEST_F(ServerSession, ASlowServerLeavesTheCode) {
    call();
    node.answers_later = 3s;
    ASSERT_TRUE(comes([&] { return viewer()->open(); }, 30s));
    EXPECT_EQ(viewer()->path.proof()->code.size(), 6u);
}

TEST_F(ServerSession, NobodyWaitsForWhatIsOnlyMentioned) {
    node.ignores = [](const auto& request) { return std::holds_alternative<proto::wire::HostInfoPublish>(request); };
    test::live(loop, 60s);
    call();
    pc.ask(pc.client, command::ConsentReply{question(), true});
    EXPECT_TRUE(comes([&] { return sees(); }, 5s));
}

TEST_F(ServerSession, ASilentServerHoldsUpNothingElse) {
    node.set_silent(true);
    specialist.ask(specialist.admin, command::Connect{pc.host.number});
    specialist.ask(specialist.client, command::SetIdleLimit{5});
    specialist.ask(specialist.admin, command::Connect{"127.0.0.1:1"});
    EXPECT_TRUE(until_told(*specialist.client, "Сеанс закроется через 5 мин бездействия"));
    EXPECT_TRUE(until_told(*specialist.admin, "ошибка UDP"));  // of the local network
    EXPECT_TRUE(specialist.host.items_in_hand);
}

TEST_F(ServerSession, TheAnswerOfThePersonReachesTheServerOnTheNextLink) {
    for (const bool allow : {false, true}) {
        call();
        const auto session = question();
        ASSERT_TRUE(until([&] { return viewer()->open() && host()->open(); }));
        node.stop();
        pc.ask(pc.client, command::ConsentReply{session, allow});
        test::live(loop, 2s);
        node.start();
        EXPECT_TRUE(comes([&] { return allow ? sees() : !viewer(); }, 30s)) << allow;
    }
}

TEST_F(ServerSession, ThePeerHearsOfTheEndWithoutTheServer) {
    for (const bool relay : {false, true}) {
        const test::ScratchVariable road{"QZ_FORCE_RELAY", relay ? "1" : "0"};
        ASSERT_NO_FATAL_FAILURE(open_by_password());
        node.stop();
        test::live(loop, 60s);
        ASSERT_TRUE(viewer() && host()) << "their road needs no server";
        EXPECT_EQ(host()->path.relayed(), relay);
        forget();
        specialist.ask(specialist.admin, command::Hangup{viewer()->session});
        EXPECT_THAT(test::texts_to(*specialist.admin), Contains("Сеанс завершён"));
        EXPECT_TRUE(comes([&] { return !host(); }, 2s));
        node.start();
        ASSERT_TRUE(comes([&] { return specialist.host.server.connected() && pc.host.server.connected(); }, 60s));
    }
}

TEST_F(ServerSession, WhoSleptThroughTheEndNoticesItWhenTheRoadIsDead) {
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    device(pc).pushes.reset();
    exchange.sessions.on(device(specialist), proto::wire::Hangup{viewer()->session});
    specialist.host.seats.outgoing.drop_if([](const Seat&) { return true; });
    EXPECT_TRUE(comes([&] { return !host(); }, 15s));
}

TEST_F(ServerSession, GoesOnWithoutTheServerForAWhile) {
    exchange.sessions.roads.emplace();
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    const auto session = viewer()->session;

    // A short silence changes nothing.
    node.set_silent(true);
    test::live(loop, 15s);
    node.set_silent(false);
    test::live(loop, 5s);
    EXPECT_TRUE(specialist.host.server.connected());

    // It is lost, and found again before anybody gives up.
    forget();
    node.stop();
    node.start();
    for (const auto* text : {"Нет связи с сервером", "Связь с сервером восстановлена"})
        for (auto* place : {&specialist, &pc})
            EXPECT_TRUE(comes([&] { return Value(test::texts_to(*place->client), Contains(StartsWith(text))); }, 60s));
    ASSERT_TRUE(viewer() && host());
    EXPECT_EQ(viewer()->session, session);

    // It stays away, and so does the road for a while. That needs no server to come back.
    node.stop();
    test::live(loop, 60s);
    ASSERT_TRUE(viewer() && host());
    exchange.sessions.set_faults({.lost = 1});
    test::live(loop, 60s);
    ASSERT_TRUE(viewer() && host());
    EXPECT_FALSE(viewer()->reachable());
    exchange.sessions.set_faults({});
    forget();
    EXPECT_TRUE(comes([&] { return viewer()->reachable() && host()->reachable(); }, 5s));
    EXPECT_EQ(viewer()->session, session);
    EXPECT_TRUE(until_told(*specialist.admin, "Путь: прямой"));
    // The password went to the PC alone: this is what the server is told about the specialist.
    EXPECT_EQ(device(specialist).specialist_name, "");
}

// It was started anew, and knows nothing of them.
TEST_F(ServerSession, ComesBackWhenTheServerHasForgottenIt) {
    exchange.sessions.roads.emplace();
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    for (const auto away : {3s, 10s, 25s}) {
        SCOPED_TRACE(away / 1s);
        const auto session = viewer()->session;
        node.stop();
        exchange.sessions.set_faults({.lost = 1});
        test::live(loop, away);
        exchange.sessions.on(device(specialist), proto::wire::Hangup{session});
        exchange.sessions.set_faults({});
        node.start();
        ASSERT_TRUE(comes([&] { return viewer() && viewer()->session != session && sees(); }, 90s));
    }
}

// The server doesn't know yet that the PC sleeps, and calls it in vain.
TEST_F(ServerSession, ComesBackToAPcThatSleptThroughTheFirstTry) {
    exchange.sessions.roads.emplace();
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    const auto session = viewer()->session;
    exchange.sessions.set_faults({.lost = 1});
    device(pc).pushes.emplace(loop);  // that nobody reads
    exchange.sessions.on(device(specialist), proto::wire::Hangup{session});
    test::live(loop, 40s);
    constexpr auto back = "Подключение восстановлено";
    EXPECT_THAT(test::texts_to(*specialist.admin), Not(Contains(back)));
    exchange.sessions.set_faults({});
    node.stop();
    node.start();
    EXPECT_TRUE(comes([&] { return viewer() && viewer()->session != session && sees(); }, 60s));
    EXPECT_TRUE(until_told(*specialist.admin, back));
}

TEST_F(ServerSession, ComesBackWhenThePcWasOffline) {
    exchange.sessions.roads.emplace();
    servers::ControlNode other(loop, exchange);
    exchange.nodes.pop_back();  // only the specialist finds it
    specialist.sign_in(other.address().port());
    for (const bool by_password : {false, true}) {
        SCOPED_TRACE(by_password);
        ASSERT_NO_FATAL_FAILURE(by_password ? open_by_password() : open_by_consent());
        node.stop();
        exchange.sessions.set_faults({.lost = 1});
        test::live(loop, 50s);
        exchange.sessions.set_faults({});
        node.start();
        const auto frames = viewer() ? viewer()->video_in.frames : 0;
        ASSERT_TRUE(
            comes([&] { return viewer() && viewer()->reachable() && viewer()->video_in.frames > frames; }, 90s));
        specialist.ask(specialist.admin, command::Hangup{viewer()->session});
        ASSERT_TRUE(comes([&] { return !host(); }, 10s));
        forget();
    }
}

TEST_F(ServerSession, BothAreToldWhenItCantComeBack) {
    exchange.sessions.roads.emplace();
    ASSERT_NO_FATAL_FAILURE(open_by_consent());
    node.stop();
    exchange.sessions.set_faults({.lost = 1});
    for (auto* program : {&*specialist.admin, &*pc.client})
        EXPECT_TRUE(comes([&] { return Value(test::texts_to(*program), Contains(StartsWith("Сеанс закрыт"))); }, 200s));
}

// The password was taken back while his road was away: now she is asked, once.
TEST_F(ServerSession, ARefusalEndsWhatCallsByItself) {
    for (const bool late : {false, true}) {
        SCOPED_TRACE(late);
        exchange.sessions.late_keys = late;
        exchange.sessions.roads.emplace();
        ASSERT_NO_FATAL_FAILURE(open_by_password());
        forget();
        const auto session = viewer()->session;
        node.stop();
        exchange.sessions.set_faults({.lost = 1});
        pc.ask(pc.client, command::AccessReset{});
        test::live(loop, 10s);
        exchange.sessions.on(device(specialist), proto::wire::Hangup{session});
        exchange.sessions.set_faults({});
        node.start();
        int questions = 0;
        for (int i = 0; i < 150; ++i) {
            test::live(loop, 1s);
            for (const auto& event : test::sent_to(*pc.client))
                if (const auto* asked = std::get_if<event::ConsentRequest>(&event)) {
                    ++questions;
                    pc.ask(pc.client, command::ConsentReply{asked->session, false});
                }
        }
        EXPECT_EQ(questions, 1);
        EXPECT_FALSE(viewer());
    }
}

TEST_F(ServerSession, TakesNoMoreNewsThanItCanHandle) {
    bool busy = true;
    pc.host.control([&](host::Host&) -> Task<> {
        while (busy) co_await pause_for(10ms);
    });
    for (int i = 0; i < 100; ++i) device(pc).tell(proto::wire::NodePoke{});
    test::live(loop, 2s);
    EXPECT_EQ(pc.host.net.pushes_waiting, 16u);
    busy = false;
    EXPECT_TRUE(comes([&] { return !pc.host.net.pushes_waiting && !pc.host.server.push_backlog(); }, 10s));
}

TEST_F(ServerSession, ANumberThatGuessesThePasswordIsShutOut) {
    set_password("верный пароль");
    call();
    for (int i = 0; i < 5; ++i) {
        specialist.ask(specialist.admin, command::Access{viewer()->session, SecretText("неверный")});
        if (i == 4) break;
        EXPECT_TRUE(until_told(*specialist.admin, "Неверный пароль доступа"));
        test::live(loop, 3s);
    }
    EXPECT_TRUE(comes([&] { return heard_in_chat("Вход ограничен"); }, 5s));
    EXPECT_TRUE(comes([&] { return !viewer() && !host(); }, 5s));
    forget();
    call();
    EXPECT_TRUE(until([&] { return heard_in_chat("Вход ограничен"); }));
    EXPECT_TRUE(until_told(*pc.client, "Вход ограничен"));
    EXPECT_TRUE(until([&] { return !viewer() && !host(); }));
}

TEST_F(ServerSession, ADirectRoadThatDiesIsReplaced) {
    exchange.sessions.roads.emplace();
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    test::live(loop, 20s);
    ASSERT_TRUE(viewer()->path.loses()) << "a still screen is no dead road";
    exchange.sessions.set_faults({.lost = 1});
    EXPECT_TRUE(comes(
        [&] {
            return viewer()->path.can_send() && !viewer()->path.loses() && host()->path.can_send() &&
                   !host()->path.loses();
        },
        15s));
    EXPECT_THAT(test::texts_to(*specialist.admin), Contains("Путь: реле"));
}

// What the specialist does there is not for everybody in the room.
TEST_F(ServerSession, ADarkScreenStaysDarkWhileTheRoadChanges) {
    test::Visitor person;
    person.fill(0, 0, 640, 480, 0x2040c0);
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    specialist.ask(specialist.admin, command::SetBlank{true});
    ASSERT_TRUE(until([&] { return person.pixel(320, 240) == 0; }));
    bool lit = false, away = false;
    EXPECT_TRUE(comes(
        [&] {
            lit |= !pc.host.person.dark;
            away |= !host()->usable();
            if (!away) host()->path.take_for_lost();  // what was still on its way brings the road back
            return away && host()->reachable();
        },
        9s));
    EXPECT_FALSE(lit);
}

TEST_F(ServerSession, ARelayThatFallsSilentIsReplaced) {
    const test::ScratchVariable no_direct_road{"QZ_FORCE_RELAY", "1"};
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    const auto looks_for_another = [&] {
        return Value(test::texts_to(*specialist.admin), Contains("Связь с тем ПК прервалась. Ищем новый путь"));
    };
    EXPECT_FALSE(comes(looks_for_another, 30s)) << "a still screen is no dead road";
    exchange.relay.set_reading(false);
    EXPECT_TRUE(comes(looks_for_another, 10s));
    specialist.ask(specialist.admin, command::Input{proto::input::Key{65, true}});
    exchange.relay.set_reading(true);
    const auto frames = viewer()->video_in.frames;
    EXPECT_TRUE(comes([&] { return viewer()->reachable() && viewer()->video_in.frames > frames; }, 5s));
    EXPECT_EQ(pc.host.counters.keys, 0u) << "typed on the dead one";
}

TEST_F(ServerSession, CanBeDialledAnewWhenItsRoadIsGone) {
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    const auto session = viewer()->session;
    pc.host.seats.incoming[0].reset();
    ASSERT_TRUE(comes([&] { return !viewer()->usable() || viewer()->path.lost(); }, 15s));
    specialist.ask(specialist.admin, command::Connect{pc.host.number});
    EXPECT_TRUE(until([&] { return viewer() && viewer()->session != session && host(); }));
}

TEST_F(ServerSession, ASpecialistWhoVanishedLeavesHisPlaceToOthers) {
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    specialist.host.seats.outgoing.drop_if([](const Seat&) { return true; });
    EXPECT_FALSE(comes([&] { return !host(); }, 150s)) << "he may only have closed his laptop";
    EXPECT_TRUE(comes([&] { return !host(); }, 60s));
}

TEST_F(ServerSession, AFourthSpecialistIsTurnedAway) {
    set_password("верный пароль");
    for (int i = 0; i < 3; ++i)
        (pc.host.seats.incoming[i] = open_seat(pc.host, std::to_string(i)))->guest.stage = host::Guest::inside;
    call();
    EXPECT_TRUE(until([&] { return heard_in_chat("на ПК уже три сеанса"); }));
    EXPECT_TRUE(until([&] { return !viewer(); }));
    EXPECT_THAT(test::texts_to(*pc.client), Contains(HasSubstr("на ПК уже три сеанса")));

    auto& dead = *pc.host.seats.incoming[1];
    dead.opened = true;
    call();
    specialist.ask(specialist.admin, command::Access{viewer()->session, SecretText("верный пароль")});
    EXPECT_TRUE(until([&] { return sees() && !pc.host.seats.by_session("1"); }));
}

// The other one has let it sign in, and the first no longer leads anybody to it.
TEST_F(ServerSession, CanBeCalledAfterASearchForAnotherNodeWasGivenUp) {
    servers::ControlNode other{loop, exchange};
    ASSERT_TRUE(test::drive(loop, pc.host.net.search.refresh(pc.host.server)));
    other.answers_later = 3500ms;
    pc.ask(pc.client, command::PickNode{exchange.nodes.back().name});
    ASSERT_TRUE(comes([&] { return pc.host.net.searching; }, 5s));
    ASSERT_TRUE(comes([&] { return !pc.host.net.searching; }, 20s));
    EXPECT_TRUE(comes([&] { return device(pc).pushes && pc.host.server.connected(); }, 20s));
    test::live(loop, 5s);
    EXPECT_TRUE(device(pc).pushes);
}

// The configured one and the one that somebody has chosen, whose links are taken in another order than they signed in.
TEST_F(ServerSession, CanBeCalledAfterTwoNodesHaveLetItInSideBySide) {
    servers::ControlNode other{loop, exchange};
    ASSERT_TRUE(test::drive(loop, pc.host.net.search.refresh(pc.host.server)));
    node.stop();
    other.stop();
    const auto& net = pc.host.net;
    ASSERT_TRUE(comes([&] { return !pc.host.server.connected() && !net.connecting; }, 60s));
    node.start();
    other.start();
    node.answers_later = 1400ms;
    other.answers_later = 1200ms;
    host::connect_server(pc.host);
    test::live(loop, 600ms, 50ms);
    pc.ask(pc.client, command::PickNode{exchange.nodes.back().name});
    ASSERT_TRUE(comes([&] { return net.searching; }, 5s));
    ASSERT_TRUE(test::live_until(loop, [&] { return !net.searching && !net.connecting; }, 30s, 50ms));
    test::live(loop, 20s);
    EXPECT_TRUE(device(pc).pushes && pc.host.server.connected());
}

TEST_F(ServerSession, ANodeThatDoesNotLetItInIsLeft) {
    servers::ControlNode other{loop, exchange};
    ASSERT_TRUE(test::drive(loop, pc.host.net.search.refresh(pc.host.server)));
    const auto wrong_number = [](proto::Wire& answer) {
        if (auto* registered = std::get_if<proto::wire::Registered>(&answer)) registered->public_id = "999999999";
    };
    const auto& net = pc.host.net;
    other.forge = wrong_number;
    const auto link = net.link;
    pc.ask(pc.client, command::PickNode{exchange.nodes.back().name});
    ASSERT_TRUE(comes([&] { return net.failure.starts_with("сервер не принял ключ"); }, 20s));
    EXPECT_TRUE(net.link == link && device(pc).pushes) << "the one that works stays";

    pass(5min);
    other.forge = {};
    node.forge = wrong_number;
    node.stop();
    node.start();
    EXPECT_TRUE(comes([&] { return net.link != link && pc.host.server.connected() && device(pc).pushes; }, 60s));
    EXPECT_EQ(net.search.book.current, exchange.nodes.back().name);
}

TEST_F(ServerSession, GoesOnAtTheNodeThatTheServerNames) {
    ASSERT_NO_FATAL_FAILURE(open_by_consent());
    servers::ControlNode other{loop, exchange};
    exchange.nodes.pop_back();  // nobody finds it alone
    exchange.sessions.elsewhere = proto::wire::ConnectElsewhere{"localhost", other.address().port()};

    // Whoever names the session first is sent on.
    const auto connected = [&] { return specialist.host.server.connected() + pc.host.server.connected(); };
    const auto links = [&] { return std::pair(device(specialist).connection, device(pc).connection); };
    node.stop();
    node.start();
    ASSERT_TRUE(comes([&] { return !exchange.sessions.elsewhere; }, 120s));
    ASSERT_TRUE(until([&, first = links()] { return links() != first && connected() == 2; }));
    test::live(loop, 10s);
    ASSERT_TRUE(viewer() && host()) << "it was named there, too";
    node.stop();
    ASSERT_TRUE(comes([&] { return connected() < 2; }, 60s));
    test::live(loop, 60s);
    EXPECT_EQ(connected(), 1);
}

}  // namespace
