// What the specialist's program asks of the control server, and what it hears from there.
#include "channel/replies.h"
#include "platform/sessions.h"
#include "proto/pc_number.h"
#include "servers/control_node.h"
#include "state/org_creds.h"
#include "support/session.h"

using namespace testing;
using namespace qz;

namespace {

struct Servers : test::NoScreen {
    servers::Exchange exchange{loop};
    servers::ControlNode node{loop, exchange};
};

struct ServerCommands : test::TwoPcs<Servers> {
    void SetUp() override {
        specialist.sign_in(node.address().port());
        pc.sign_in(node.address().port());
        forget();
        number = *proto::digits9(pc.host.number);
    }
    void ask(auto command) { specialist.ask(specialist.admin, std::move(command)); }
    void ask(ClientCommand command, std::shared_ptr<LocalAttempt> attempt) {
        host::obey(specialist.host, {.command = std::make_shared<ClientCommand>(std::move(command)),
                                     .role = Role::Admin,
                                     .program = specialist.admin,
                                     .scope = {},
                                     .attempt = std::move(attempt),
                                     .question = {}});
    }
    // The next event of this kind that the specialist's program gets.
    template <class Event>
    Event heard() {
        std::optional<Event> found;
        EXPECT_TRUE(until([&] {
            std::ranges::move(test::sent_to(*specialist.admin), std::back_inserter(events_));
            while (!found && !events_.empty()) {
                if (auto* event = std::get_if<Event>(&events_.front())) found = std::move(*event);
                events_.pop_front();
            }
            return found.has_value();
        })) << typeid(Event).name();
        return std::move(found).value_or(Event());
    }
    // The same for a card's last line.
    std::string told() {
        const auto text = heard<event::Notice>().text;
        return text.substr(text.rfind('\n') + 1);
    }
    // A question without a window.
    template <class Reply>
    Reply answer(ClientCommand question) {
        Inbox<Result<Bytes>> answers(loop, 1);
        host::obey(specialist.host, {.command = std::make_shared<ClientCommand>(std::move(question)),
                                     .role = Role::Admin,
                                     .program = specialist.admin,
                                     .scope = {},
                                     .attempt = {},
                                     .question = answers});
        const auto frame = test::drive(loop, answers.pop());
        return proto::unpack<Reply>(ByteView(**frame).subspan(4)).value();
    }
    void set_password() {
        pc.ask(pc.client, command::SetAccessPassword{SecretText("верный пароль")});
        ASSERT_TRUE(until([&] { return exchange.devices.find(number)->password_set; }));
    }
    std::string number;  // of the other PC

private:
    std::deque<ServiceEvent> events_;
};

TEST_F(ServerCommands, SignInAtAnOrganisation) {
    exchange.accounts.accounts["anna"] = {.password = "верно", .organization = "Помощь", .profile = {"Анна", {1}}};
    exchange.accounts.accounts["oleg"] = {
        .password = "верно", .organization = "Помощь", .needs_code = true, .profile = {}};
    ask(command::ProfilePut{"Анна", {}});
    EXPECT_EQ(told(), "Профиль не сохранён: сначала войдите в аккаунт");
    ask(command::OrgLogin{"anna", SecretText("неверно")});
    EXPECT_EQ(told(), "неверный логин или пароль");
    ask(command::OrgLogin{"oleg", SecretText("верно")});
    EXPECT_EQ(told(), "Нужен одноразовый код");
    EXPECT_FALSE(org_creds::load(specialist.folder.path()));

    ask(command::OrgLogin{"anna", SecretText("верно")});
    EXPECT_EQ(heard<event::OrgInfo>().organization, "Помощь");
    EXPECT_EQ(heard<event::AccountProfile>().name, "Анна");
    EXPECT_EQ(org_creds::load(specialist.folder.path()).value().login, "anna");
    ask(command::ProfilePut{"Анна П.", {2}});
    EXPECT_EQ(heard<event::AccountProfile>().name, "Анна П.");

    ask(command::Connect{number});
    ASSERT_TRUE(until([&] { return pc.host.seats.incoming[0] != nullptr; }));
    EXPECT_EQ(pc.host.seats.incoming[0]->peer_name, "Анна П.");

    ask(command::OrgLogout{});
    heard<event::OrgSignedOut>();
    EXPECT_FALSE(org_creds::load(specialist.folder.path()));
}

TEST_F(ServerCommands, OfOneUserStayHisOwn) {
    const auto boris = test::connect_program(Role::Admin, &specialist.host.programs);
    boris->user = specialist.admin->user + 1;
    const auto boris_reads = [&] { return test::texts_to(*boris); };
    for (const auto* name : {"anna", "boris"})
        exchange.accounts.accounts[name] = {.password = "верно", .organization = "Помощь", .profile = {name, {}}};
    ask(command::OrgLogin{"anna", SecretText("верно")});
    heard<event::AccountProfile>();
    EXPECT_THAT(test::sent_to(*boris), IsEmpty());
    specialist.ask(boris, command::AddressBook{});
    specialist.ask(boris, command::OrgLogout{});
    EXPECT_TRUE(until_told(*boris, "В аккаунт на этом ПК вошёл другой пользователь"));
    EXPECT_EQ(specialist.host.account.name_of(boris->user), "");

    pc.ask(pc.client, command::SetAccessFactor{SecretText("1234")});
    set_password();
    test::write_text(machine / "news", "content");
    ask(command::DropOpen{{number}, machine / "news", SecretText("верный пароль")});
    ASSERT_TRUE(until_told(*specialist.admin, "нужен код доступа"));
    specialist.ask(boris, command::DropOpen{{number}, machine / "news", SecretText("")});
    EXPECT_EQ(specialist.host.hand_outs.size(), 2u) << "his doesn't wait for hers";
    EXPECT_TRUE(until([&] { return specialist.host.hand_outs.size() == 1; }));  // he may not read it
    EXPECT_THAT(boris_reads(), SizeIs(1));
    specialist.ask(boris, command::Factor{SecretText("0000")});
    ask(command::Factor{SecretText("1234")});
    EXPECT_TRUE(until_told(*specialist.admin, "Раздача закончена"));
    EXPECT_EQ(test::read_text(pc.folder / "incoming/news"), "content");
    EXPECT_THAT(boris_reads(), IsEmpty());

    // The PC has one account at a time, and whoever is at the screen decides whose.
    specialist.ask(boris, command::OrgLogin{"boris", SecretText("верно")});
    EXPECT_TRUE(until_told(*boris, "В аккаунт на этом ПК вошёл другой пользователь"));
    EXPECT_TRUE(platform::set_sessions(std::vector{platform::Session{.user = boris->user, .console = true}}));
    specialist.ask(boris, command::OrgLogin{"boris", SecretText("неверно")});
    EXPECT_TRUE(until_told(*boris, "неверный логин или пароль"));
    EXPECT_EQ(org_creds::load(specialist.folder.path()).value().user, specialist.admin->user);
    specialist.ask(boris, command::OrgLogin{"boris", SecretText("верно")});
    heard<event::OrgSignedOut>();
    EXPECT_EQ(org_creds::load(specialist.folder.path()).value().user, boris->user);
}

TEST_F(ServerCommands, HandAFileOutToAllAtOnceAlsoWhileTheServerIsAway) {
    std::vector<std::unique_ptr<test::Workplace>> pcs;
    std::vector<std::string> numbers;
    for (int i = 0; i < 6; ++i) {
        auto& place = *pcs.emplace_back(std::make_unique<test::Workplace>(loop, pool, "333333333"));
        place.sign_in(node.address().port());
        place.ask(place.client, command::SetAccessPassword{SecretText("верный пароль")});
        numbers.push_back(*proto::digits9(place.host.number));
        ASSERT_TRUE(until([&] { return exchange.devices.find(numbers.back())->password_set; }));
    }
    const std::string content(16 << 20, 'x');
    test::write_text(machine / "news", content);
    ask(command::DropOpen{numbers, machine / "news", SecretText("верный пароль")});
    const auto receive = [&] {
        return std::ranges::count_if(specialist.host.hand_outs[specialist.admin->user].targets,
                                     [](auto& target) { return target->file && !target->file->name().empty(); }) == 4;
    };
    ASSERT_TRUE(until(receive)) << "four at once";
    node.stop();
    node.start();
    std::vector<std::string> told;
    EXPECT_TRUE(until([&] {
        std::ranges::move(test::texts_to(*specialist.admin), std::back_inserter(told));
        return Value(told, Contains("Раздача закончена"));
    }));
    for (const auto& number : numbers) EXPECT_THAT(told, Contains(proto::grouped_number(number) + ": файл ушёл"));
    for (const auto& place : pcs) EXPECT_EQ(test::read_text(place->folder / "incoming/news"), content);
}

TEST_F(ServerCommands, WhoHasGotAFileIsLeftAtOnceAlsoWhileTheServerIsAway) {
    set_password();
    test::write_text(machine / "news", std::string(3 << 20, 'x'));
    ask(command::DropOpen{{number}, machine / "news", SecretText("верный пароль")});
    ASSERT_TRUE(until([&] { return !pc.host.seats.live_ids().empty(); }));
    node.stop();
    EXPECT_TRUE(until_told(*specialist.admin, "Раздача закончена"));
    EXPECT_TRUE(until([&] { return !pc.host.seats.incoming[0]; }));
    EXPECT_TRUE(exists(pc.folder / "incoming/news"));
}

TEST_F(ServerCommands, WhoIsAwayWhenAFileIsHandedOutIsCalledAgain) {
    set_password();
    test::write_text(machine / "news", "content");
    auto& there = exchange.devices.find(number)->pushes;
    const auto pushes = std::exchange(there, {});
    ask(command::DropOpen{{number, "999999999"}, machine / "news", SecretText("верный пароль")});
    const auto start = Clock::now();
    std::vector<std::string> told;
    const auto hears = [&](const std::string& text, Clock::duration limit) {
        return test::live_until(
            loop,
            [&] {
                std::ranges::move(test::texts_to(*specialist.admin), std::back_inserter(told));
                return Value(told, Contains(HasSubstr(text)));
            },
            limit);
    };
    EXPECT_TRUE(hears("999 999 999: пока недоступен, позвоним ещё", 5s));
    test::live(loop, 15s);
    there = pushes;
    EXPECT_TRUE(hears(proto::grouped_number(number) + ": файл ушёл", 20s));
    EXPECT_TRUE(hears("Раздача закончена", 4min));
    EXPECT_GE(elapsed(start), 3min);
    EXPECT_THAT(told, Contains("999 999 999: ПК не в сети"));
    EXPECT_THAT(test::names_in(pc.folder / "incoming"), ElementsAre("news"));
}

TEST_F(ServerCommands, WhoseServiceIsStartedAnewMeanwhileIsCalledAgain) {
    set_password();
    test::write_text(machine / "news", std::string(20 << 20, 'x'));
    ask(command::DropOpen{{number}, machine / "news", SecretText("верный пароль")});
    ASSERT_TRUE(until([&] { return !pc.host.seats.live_ids().empty(); }));
    pc.host.seats.incoming.drop_if([](const host::Seat&) { return true; });
    exchange.sessions.resume(*exchange.devices.find(number));
    std::vector<std::string> told;
    EXPECT_TRUE(test::live_until(
        loop,
        [&] {
            std::ranges::move(test::texts_to(*specialist.admin), std::back_inserter(told));
            return Value(told, Contains("Раздача закончена"));
        },
        1min));
    EXPECT_THAT(told, Contains(HasSubstr("файл ушёл")));
}

TEST_F(ServerCommands, AFileTooLargeToBeHandedOutIsRefusedWithTheReason) {
    set_password();
    pc.ask(pc.client, command::SetFileLimit{50});
    test::write_text(machine / "news", "");
    std::filesystem::resize_file(machine / "news", 64 << 20);
    ask(command::DropOpen{{number}, machine / "news", SecretText("верный пароль")});
    EXPECT_TRUE(until_told(*specialist.admin, ": размер файла запрещён политикой принимающего ПК"));
}

TEST_F(ServerCommands, KeepTheAddressBook) {
    ask(command::GroupPut{"g1", "Магазин"});
    EXPECT_EQ(heard<event::AddressBookGrouped>().groups.at(0).name, "Магазин");
    ask(command::AddressSaveFull{number, "Касса", "у входа", "g1"});
    auto row = heard<event::AddressBookGrouped>().rows.at(0);
    EXPECT_EQ(std::tuple(row.public_id, row.label, row.note, row.group_id),
              std::tuple(number, "Касса", "у входа", "g1"));
    ask(command::AddressSaveGrouped{number, "Касса 2", "слева"});
    EXPECT_EQ(heard<event::AddressBook>().rows.at(0).note, "слева");

    const auto presence = answer<book_metadata::PresenceReply>(command::HelloPresence{});
    EXPECT_TRUE(std::get<0>(presence).at(0).online);
    const auto rows = answer<book_metadata::Reply>(command::HelloBookMetadata{});
    EXPECT_EQ(std::get<0>(rows).at(0).label, "Касса 2");

    node.refusal = "книга закрыта";
    ask(command::AddressBook{});
    EXPECT_EQ(heard<event::BookError>().text, "книга закрыта");
    ask(command::AddressRemove{number});
    EXPECT_EQ(told(), "книга закрыта");
    EXPECT_TRUE(
        std::holds_alternative<book_metadata::Failed>(answer<book_metadata::PresenceReply>(command::HelloPresence{})));
    node.refusal.clear();
    ask(command::AddressRemove{number});
    EXPECT_THAT(heard<event::AddressBookGrouped>().rows, IsEmpty());
}

TEST_F(ServerCommands, TellAboutOtherPcs) {
    ask(command::HostInfo{std::string(33, '1')});
    EXPECT_EQ(heard<event::HostInfo>().error, "номер не подходит");
    ask(command::HostInfo{"000000000"});
    auto facts = heard<event::HostInfo>();
    EXPECT_FALSE(facts.info || facts.error);
    ASSERT_TRUE(until([&] { return exchange.devices.find(number)->facts.has_value(); }));
    ask(command::HostInfo{" " + number + " "});
    facts = heard<event::HostInfo>();
    EXPECT_EQ(facts.target, number);
    ASSERT_TRUE(facts.info);
    EXPECT_FALSE(facts.info->os.empty());

    // A program of the specialist is announced to the server.
    specialist.ask(test::connect_program(Role::Admin), command::Hello{});
    ask(command::Journal{});
    EXPECT_THAT(heard<event::Journal>().entries, Contains(EndsWith("версия 0.74a16")));
}

TEST_F(ServerCommands, ChooseTheNode) {
    servers::ControlNode other{loop, exchange};
    ASSERT_TRUE(test::drive(loop, specialist.host.net.search.refresh(specialist.host.server)));
    ask(command::PickNode{"узел 3"});
    EXPECT_EQ(told(), "Узел узел 3 не из каталога");
    // After a short break the search may end where it began.
    const auto link = specialist.host.net.link;
    specialist.host.net.wanted_node = "узел 1";
    ASSERT_TRUE(until([&] { return specialist.host.net.link != link; }));
    ask(command::PickNode{"узел 1"});
    EXPECT_EQ(heard<event::StatusLine>().text, "Узел узел 1 уже текущий");
    ask(command::PickNode{"узел 2"});
    EXPECT_EQ(heard<event::StatusLine>().text, "Узел связи сменился: узел 2");
    EXPECT_EQ(heard<event::NodeOffer>().text, "узел 2");
}

TEST_F(ServerCommands, ADialCanBeGivenUp) {
    const auto attempt = std::make_shared<LocalAttempt>(1), next = std::make_shared<LocalAttempt>(2);
    const auto& sessions = specialist.host.seats.outgoing;
    const auto& asked = pc.host.seats.incoming[0];
    // Before the server has answered. It opens the session all the same.
    node.set_silent(true);
    ask(command::ConnectAttempt{1, number}, attempt);
    loop.run_for(20ms);
    attempt->cancel();
    ask(command::CancelAttempt{1}, attempt);
    EXPECT_EQ(heard<event::AttemptState>().error, std::nullopt);
    node.set_silent(false);
    EXPECT_TRUE(until([&] { return asked != nullptr; }));
    EXPECT_TRUE(until([&] { return asked == nullptr; }));
    EXPECT_TRUE(sessions.empty());

    ask(command::ConnectAttempt{2, number}, next);
    const auto status = heard<event::SeatStatus>();
    EXPECT_TRUE(status.needs_consent);
    EXPECT_THAT(status.text, EndsWith(number + "\nЖдём разрешения"));
    ask(command::Connect{number});
    EXPECT_EQ(told(), "Запрос к этому ПК уже ждёт ответа");
    next->cancel();
    ask(command::CancelAttempt{2}, next);
    EXPECT_EQ(heard<event::SessionClosed>().session, status.session);
    EXPECT_EQ(heard<event::AttemptState>().attempt, 2u);
    EXPECT_TRUE(until([&] { return asked == nullptr; }));
}

TEST_F(ServerCommands, ASessionKeepsItsPasswordWhileOthersAreDialled) {
    set_password();
    const auto first = std::make_shared<LocalAttempt>(1);
    ask(command::ConnectAttempt{1, number}, first);
    const auto session = heard<event::SeatStatus>().session;
    ask(command::Access{session, SecretText("верный пароль")});
    first->cancel();  // as each new dial of a program does with the one before
    ask(command::ConnectAttempt{2, "999999999"}, std::make_shared<LocalAttempt>(2));
    EXPECT_EQ(told(), "ПК не в сети");
    auto& host = specialist.host;
    host.book.plan(*host.seats.outgoing.by_id(session), host::Resume::peer_restarts);
    EXPECT_THAT(host.book.resumes, SizeIs(1));
}

TEST_F(ServerCommands, TellWhyThereIsNoSession) {
    ask(command::Connect{"999999999"});
    EXPECT_EQ(told(), "ПК не в сети");
    ask(command::JoinByInvite{SecretText("123456")});
    EXPECT_EQ(told(), "приглашение не найдено");
}

TEST_F(ServerCommands, OpenFourSessionsAtMost) {
    set_password();
    for (int i = 0; i < 4; ++i) {
        ask(command::ConnectWithMode{number, 0});
        EXPECT_THAT(heard<event::SeatStatus>().text, EndsWith("Нужен пароль доступа на том ПК"));
    }
    ask(command::ConnectWithMode{number, 0});
    EXPECT_TRUE(until_told(*specialist.admin, "Лимит исходящих сеансов — не больше 4"));
    EXPECT_EQ(std::ranges::distance(specialist.host.seats.outgoing), 4);
}

TEST_F(ServerCommands, EndASessionAlsoWhileTheServerIsAway) {
    ask(command::Connect{number});
    const auto session = heard<event::SeatStatus>().session;
    ASSERT_TRUE(until([&] { return pc.host.seats.by_session(session); }));
    pc.ask(pc.client, command::ConsentReply{session, true});
    ASSERT_TRUE(until([&] { return specialist.host.seats.outgoing.first()->usable(); }));
    node.stop();
    specialist.host.server = link::ControlLink();
    ask(command::Hangup{session});
    EXPECT_TRUE(until([&] { return !pc.host.seats.by_session(session); }));
}

TEST_F(ServerCommands, InviteAColleagueIntoTheSession) {
    ask(command::ClaimName{"Анна"});
    ask(command::Connect{number});
    const auto session = heard<event::SeatStatus>().session;
    ASSERT_TRUE(until([&] { return pc.host.seats.by_session(session); }));
    pc.ask(pc.client, command::ConsentReply{session, true});
    ask(command::InviteCreate{});
    const auto invitation = heard<event::Invitation>();
    EXPECT_GT(invitation.ttl_secs, 0u);

    test::Workplace colleague(loop, pool, "333333333");
    colleague.sign_in(node.address().port());
    const auto read_out = invitation.code.substr(0, 3) + "-" + invitation.code.substr(3);
    colleague.ask(colleague.admin, command::JoinByInvite{SecretText(read_out)});
    ASSERT_TRUE(until([&] { return !colleague.host.seats.outgoing.empty(); }));
    auto& there = *colleague.host.seats.outgoing.first();
    EXPECT_EQ(there.label(), "по приглашению");
    ASSERT_TRUE(until([&] { return pc.host.seats.by_session(there.session); }));
    pc.ask(pc.client, command::ConsentReply{there.session, true});
    EXPECT_TRUE(until([&] { return there.usable(); }));
}

TEST_F(ServerCommands, AWrongPasswordIsToldThroughTheServer) {
    set_password();
    ask(command::Connect{number});
    const auto status = heard<event::SeatStatus>();
    EXPECT_TRUE(status.needs_password);
    auto& viewer = *specialist.host.seats.outgoing.first();
    ASSERT_TRUE(until([&] { return viewer.usable(); }));
    ask(command::Access{status.session, SecretText("не тот пароль")});
    EXPECT_TRUE(until_told(*specialist.admin, "Неверный пароль доступа"));
    ask(command::Access{status.session, SecretText("верный пароль")});
    EXPECT_TRUE(until([&] { return pc.host.seats.by_session(status.session)->let_in(); }));
}

}  // namespace
