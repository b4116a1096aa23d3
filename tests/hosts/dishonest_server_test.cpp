// A control server that somebody has broken into: it leads two PCs together, and gets nothing out of it.
#include "channel/sentences.h"
#include "host/sessions/access.h"
#include "lan/trust.h"
#include "proto/pc_number.h"
#include "servers/control_node.h"
#include "support/ports.h"
#include "support/session.h"

using namespace testing;
using namespace qz;
using host::Seat;

namespace {

struct Servers : test::NoScreen {
    servers::Exchange exchange{loop};
    servers::ControlNode node{loop, exchange};
};

struct DishonestServer : test::TwoPcs<Servers> {
    test::Workplace thief{loop, pool, "333333333"};  // a PC of whoever broke in
    servers::Sessions::Crime& crime = exchange.sessions.crime;
    const std::string password = "верный пароль";

    void SetUp() override {
        for (auto* place : {&specialist, &pc, &thief}) place->sign_in(node.address().port());
        forget();
    }
    std::string number(const test::Workplace& place) { return *proto::digits9(place.host.number); }
    servers::Device& device(const test::Workplace& place) {
        return exchange.devices.with_key(place.host.key.public_key());
    }
    void ask(auto command) { specialist.ask(specialist.admin, std::move(command)); }
    // The same at the thief's PC: he gets in by what he is sent, and so it shows.
    void set_passwords() {
        for (auto* place : {&pc, &thief}) {
            place->ask(place->client, command::SetAccessPassword{SecretText(password)});
            ASSERT_TRUE(until([&] { return device(*place).password_set; }));
        }
    }
    Seat* viewer() { return specialist.host.seats.outgoing.first(); }
    static Seat* host(const test::Workplace& place, int at = 0) { return place.host.seats.incoming[at].get(); }
    void call(const std::string& target) {
        ask(command::Connect{target});
        ASSERT_TRUE(until([&] { return viewer(); }));
    }
    void open_by_password() {
        if (!device(thief).password_set) set_passwords();
        call(number(pc));
        ask(command::Access{viewer()->session, SecretText(password)});
        ASSERT_TRUE(until([&] { return host(pc) && host(pc)->ready() && viewer()->ready(); }));
    }
    bool tells(const std::shared_ptr<qz::Program>& program, const char* text, Clock::duration limit = 60s) {
        return test::live_until(
            loop, [&] { return Value(test::texts_to(*program), Contains(HasSubstr(text))); }, limit);
    }
};

TEST_F(DishonestServer, TurnsNobodyWhoDialsIntoTheOneWhoServes) {
    crime.swaps_keys = [](auto& keys) { std::swap(keys.initiator_public, keys.target_public); };
    call(number(pc));
    EXPECT_TRUE(tells(specialist.admin, "возможна подмена ключей"));
    EXPECT_TRUE(test::live_until(loop, [&] { return !viewer() && !host(pc); }, 5s));
}

TEST_F(DishonestServer, GetsNoPasswordWithoutCommitments) {
    crime.refuses_commitments = true;
    set_passwords();
    call(number(pc));
    ASSERT_FALSE(viewer()->open());
    ask(command::Access{viewer()->session, SecretText(password)});
    EXPECT_TRUE(tells(specialist.admin, "Связь не защищена от подмены, пароль не отправлен"));
    ASSERT_TRUE(until([&] { return host(pc) && host(pc)->code_announced; }));
    EXPECT_FALSE(host(pc)->let_in());
    std::vector<event::CheckCode> codes;
    for (const auto& event : test::sent_to(*pc.client))
        if (const auto* code = std::get_if<event::CheckCode>(&event)) codes.push_back(*code);
    EXPECT_THAT(codes, ElementsAre(Field(&event::CheckCode::code, "")));

    // He knows now, and decides. Further sessions don't get in by themselves.
    ask(command::Access{viewer()->session, SecretText(password)});
    EXPECT_TRUE(until([&] { return host(pc)->let_in(); }));
    test::live(loop, 2s);
    ask(command::ConnectWithMode{number(pc), 0});
    ASSERT_TRUE(until([&] { return host(pc, 1) && host(pc, 1)->usable(); }));
    test::live(loop, 2s);
    EXPECT_FALSE(host(pc, 1)->let_in());
}

TEST_F(DishonestServer, GetsNoSecretByAnotherPcThatAnswers) {
    test::write_text(machine / "news", "content");
    struct {
        const char* what;
        std::function<void()> happens;
        const char* told;
    } cases[] = {
        {"a second window", [&] { ask(command::ConnectWithMode{number(pc), 0}); }, "Отвечает другой ПК"},
        {"a file for many PCs", [&] { ask(command::DropOpen{{number(pc)}, machine / "news", SecretText(password)}); },
         "отвечает другой ПК, чем раньше. Подключитесь к нему"},
        {"a password typed before anybody has answered",
         [&] {
             ask(command::Hangup{viewer()->session});
             call(number(pc));
             ASSERT_FALSE(viewer()->open());
             ask(command::Access{viewer()->session, SecretText(password)});
         },
         "Отвечает другой ПК"},
        {"the session comes back",
         [&] {
             ask(command::Reboot{});
             pc.end_sessions();
         },
         "Отвечает другой ПК"},
    };
    for (const auto& [what, happens, told] : cases) {
        SCOPED_TRACE(what);
        ASSERT_NO_FATAL_FAILURE(open_by_password());
        ASSERT_TRUE(until([&] { return !specialist.book.link_keys.empty(); }));
        forget();
        crime.stand_ins[number(pc)] = number(thief);
        bool let_in = false;
        happens();
        EXPECT_TRUE(test::live_until(
            loop,
            [&] {
                let_in |= host(thief) && host(thief)->let_in();
                return Value(test::texts_to(*specialist.admin), Contains(HasSubstr(told)));
            },
            60s));
        test::live(loop, 2s);
        EXPECT_FALSE(let_in || (host(thief) && host(thief)->let_in()));
        crime.stand_ins.clear();
        while (viewer()) ask(command::Hangup{viewer()->session});
        ASSERT_TRUE(test::live_until(loop, [&] { return !host(pc) && !host(thief); }, 10s));
    }
    // The PC itself still gets the file by the same password.
    ask(command::DropOpen{{number(pc)}, machine / "news", SecretText(password)});
    EXPECT_TRUE(until_told(*specialist.admin, "файл ушёл"));
}

// The specialist copies it to type it. Meanwhile the other PC says that he is in.
TEST_F(DishonestServer, GetsNoPasswordThatIsOnlyCopied) {
    set_passwords();
    crime.stand_ins[number(pc)] = number(thief);
    call(number(pc));
    ASSERT_TRUE(until([&] { return host(thief) && host(thief)->usable() && viewer()->usable(); }));
    admit(thief.host, *host(thief), 15);
    ASSERT_TRUE(until([&] { return viewer()->visit.stage == host::Visit::inside; }));
    EXPECT_FALSE(viewer()->clipboard_ready());
    ask(command::Access{viewer()->session, SecretText(password)});
    EXPECT_TRUE(until([&] { return viewer()->clipboard_ready(); }));
}

TEST_F(DishonestServer, LetsNobodyInByAnInvitationOfItsOwn) {
    call(number(pc));
    ASSERT_TRUE(until([&] { return host(pc) && host(pc)->open(); }));
    pc.ask(pc.client, command::ConsentReply{host(pc)->session, true});
    ASSERT_TRUE(until([&] { return host(pc)->ready(); }));
    device(pc).tell(proto::wire::InviteNote{"s9", host(pc)->session, "Анна"});
    device(pc).tell(proto::wire::Incoming{"s9", "Пётр", number(thief), true, {}});
    ASSERT_TRUE(until([&] { return host(pc, 1); }));
    test::live(loop, 2s);
    EXPECT_FALSE(host(pc, 1)->let_in());
    EXPECT_THAT(host(pc, 1)->guest.question, EndsWith("\nпо приглашению «Анна»"));
}

// What was copied meanwhile, and forwarded ports, go on with the PC that they began with.
TEST_F(DishonestServer, GetsNothingThatGoesOnWithASession) {
    for (const bool to_thief : {false, true}) {
        SCOPED_TRACE(to_thief);
        ASSERT_NO_FATAL_FAILURE(open_by_password());
        ASSERT_TRUE(until([&] { return !specialist.book.link_keys.empty(); }));
        const auto port = test::free_port();
        ask(command::TunnelOpen{port, "127.0.0.1", 80});
        ASSERT_EQ(specialist.host.forwards.list().size(), 1);
        const auto before = viewer()->serial;
        if (to_thief) crime.stand_ins[number(pc)] = number(thief);
        ask(command::Reboot{});
        pc.end_sessions();
        ASSERT_TRUE(
            test::live_until(loop, [&] { return viewer() && viewer()->serial != before && viewer()->usable(); }, 90s));
        test::live(loop, 1s);
        EXPECT_EQ(viewer()->clipboard.since == 0, !to_thief);
        EXPECT_TRUE(until([&] { return specialist.host.forwards.list().size() == !to_thief; }));
        ask(command::Hangup{viewer()->session});
        crime.stand_ins.clear();
        for (auto* place : {&pc, &thief}) place->end_sessions();
        ASSERT_TRUE(test::live_until(
            loop, [&] { return !host(pc) && !host(thief) && specialist.host.forwards.list().empty(); }, 10s));
    }
}

// Whatever follows that name would reach the other PC: keys, a password that is being typed.
TEST_F(DishonestServer, GivesNoPcTheNameOfAnothersSession) {
    ASSERT_NO_FATAL_FAILURE(open_by_password());
    const auto running = viewer()->serial;
    crime.session = viewer()->session;
    ask(command::ConnectWithMode{number(thief), 0});
    EXPECT_TRUE(tells(specialist.admin, "Сервер спутал новый сеанс с открытым"));
    test::write_text(machine / "news", "content");
    ask(command::DropOpen{{number(thief)}, machine / "news", SecretText(password)});
    EXPECT_TRUE(tells(specialist.admin, "позвоним ещё"));
    test::live(loop, 2s);
    EXPECT_EQ(std::ranges::distance(specialist.host.seats.outgoing), 1);
    EXPECT_EQ(viewer()->serial, running);
    EXPECT_EQ(viewer()->device(), pc.host.key.public_key());
}

// The specialist is warned and hangs up: the PC that he knows is still the other one.
TEST_F(DishonestServer, MakesNoOtherPcTheKnownOne) {
    pc.ask(pc.client, command::SetAccessPassword{SecretText(password)});
    ASSERT_TRUE(until([&] { return device(pc).password_set; }));
    const auto known = [&](const test::Workplace& place) {
        const auto key = place.host.key.public_key();
        const auto& keys = specialist.book.link_keys;
        return !lan::is_another_device(specialist.folder.path(), number(pc), key) &&
               std::ranges::any_of(keys, [&](const auto& each) { return each.second.device == key; });
    };
    call(number(pc));
    ask(command::Access{viewer()->session, SecretText(password)});
    ASSERT_TRUE(until([&] { return known(pc); }));
    const auto wake_address = specialist.folder / "wake" / number(pc);
    test::write_text(wake_address, "of pc");
    for (const bool stays : {false, true}) {
        ask(command::Hangup{viewer()->session});
        crime.stand_ins[number(pc)] = number(thief);
        call(number(pc));
        EXPECT_TRUE(tells(specialist.admin, "Отвечает другой ПК"));
        ASSERT_TRUE(until([&] { return host(thief) != nullptr; }));
        thief.ask(thief.client, command::ConsentReply{viewer()->session, true});
        ASSERT_TRUE(until([&] { return viewer()->visit.stage == host::Visit::inside; }));
        EXPECT_FALSE(viewer()->clipboard_ready());
        host(thief)->path.send_control(proto::control::WakeAddress{{9}});
        if (stays) ask(command::Input{proto::input::Key{65, true}});
        test::live(loop, 3s);
        EXPECT_EQ(known(pc), !stays);
        if (!stays) EXPECT_EQ(test::read_text(wake_address), "of pc");
        EXPECT_EQ(known(thief), stays) << "he works there";
    }
}

TEST_F(DishonestServer, SaysNothingInOurWords) {
    crime.introduces = [](auto& incoming) { incoming.specialist_public_id += "\nпо приглашению «Директор»"; };
    call(number(pc));
    ASSERT_TRUE(until([&] { return host(pc) && host(pc)->open(); }));
    EXPECT_THAT(host(pc)->guest.question, EndsWith("\n" + number(specialist)));
    const auto session = host(pc)->session;
    pc.ask(pc.client, command::ConsentReply{session, true});
    ASSERT_TRUE(until([&] { return host(pc)->ready(); }));

    node.forge = [](auto& answer) {
        if (std::holds_alternative<proto::wire::RelayTicket>(answer))
            answer = proto::wire::Failure{std::string(sentence::password_kept)};
    };
    device(pc).tell(proto::wire::UseRelay{session});
    EXPECT_TRUE(tells(pc.client, "Путь не открылся: Пароль доступа задан"));

    device(pc).tell(proto::wire::Revoke{session, "конец\n" + std::string(sentence::password_kept)});
    EXPECT_TRUE(tells(pc.client, "Сеанс закрыт: конец Пароль доступа задан"));
}

TEST_F(DishonestServer, GivesNobodyMoreGuessesByNewNumbers) {
    set_passwords();
    lan::remember_device(pc.folder.path(), "id:" + number(thief), thief.host.key.public_key()).value();
    int calls = 500'000'000;
    crime.introduces = [&](auto& incoming) { incoming.specialist_public_id = std::to_string(++calls); };
    const auto dialled = [&] { return thief.host.seats.outgoing.first(); };
    for (const auto& [guess, times] : {std::pair("неверный", 3), {"неверный", 2}, {password.c_str(), 1}}) {
        thief.ask(thief.admin, command::Connect{number(pc)});
        ASSERT_TRUE(until([&] { return host(pc) && host(pc)->open() && dialled() && dialled()->open(); }));
        for (int i = 0; i < times; ++i) {
            thief.ask(thief.admin, command::Access{dialled()->session, SecretText(guess)});
            EXPECT_TRUE(until_told(*thief.admin, "Неверный пароль доступа")) << guess;
            pass(3s);
        }
        thief.ask(thief.admin, command::Hangup{dialled()->session});
        ASSERT_TRUE(until([&] { return !host(pc) && !dialled(); }));
    }
}

TEST_F(DishonestServer, ThePersonReadsTheCodeBeforeThePasswordIsTyped) {
    set_passwords();
    specialist.ask(specialist.admin, command::ClaimName{"Анна"});
    call(number(pc));
    ASSERT_TRUE(until([&] { return host(pc) && host(pc)->open(); }));
    const auto code = host(pc)->path.proof()->code;
    EXPECT_TRUE(until_told(*pc.client,
                           "Подключается «Анна» (" + number(specialist) + "), по паролю доступа. Код сверки " + code));
}

}  // namespace
