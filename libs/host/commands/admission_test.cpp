#include "host/commands/commands.h"
#include "host/sessions/opened.h"
#include "proto/policy.h"
#include "records/state_files.h"
#include "support/session.h"

namespace qz::host {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct ConsentTest : test::TwoPcs<> {
    // A specialist asks over the server to be let in.
    Seat& request(const std::string& session) {
        auto& seat = *pc.host.seats.incoming.place_for(session) = open_seat(pc.host, session);
        seat->guest.stage = Guest::asks_person;
        seat->guest.asked_at = Clock::now();
        return *seat;
    }
    void owner_allows(std::string_view rights) { secure_state::write(pc.folder / "access_profile", rights).value(); }
};

TEST_F(ConsentTest, TheFirstAnswerCounts) {
    auto &allowed = request("s1"), &refused = request("s2");
    pc.ask(pc.client, command::ConsentReply{"s1", true});
    pc.ask(pc.client, command::ConsentReply{"s1", false});
    pc.ask(pc.client, command::ConsentReply{"s2", false});
    pc.ask(pc.client, command::ConsentReply{"s2", true});
    EXPECT_THAT(test::texts_to(*pc.client), ElementsAre("Разрешено", "Отказано"));
    EXPECT_TRUE(allowed.let_in());
    EXPECT_TRUE(refused.over);
    EXPECT_FALSE(refused.let_in());
    EXPECT_THAT(pc.host.seats.live_ids(), ElementsAre("s1"));
}

TEST_F(ConsentTest, AnAnswerMayComeTooLate) {
    const auto& seat = request("s1");
    pass(75s);
    pc.ask(pc.client, command::ConsentReply{"s1", true});
    EXPECT_FALSE(seat.let_in());
    EXPECT_THAT(test::texts_to(*pc.client), IsEmpty());
}

TEST_F(ConsentTest, WhoFindsNoPlaceIsNotSaidToBeLetIn) {
    for (const char* session : {"s1", "s2", "s3", "s4"}) request(session);
    for (const char* session : {"s1", "s2", "s3", "s4"}) pc.ask(pc.client, command::ConsentReply{session, true});
    EXPECT_THAT(test::texts_to(*pc.client),
                ElementsAre("Разрешено", "Разрешено", "Разрешено", testing::EndsWith("на ПК уже три сеанса")));
}

TEST_F(ConsentTest, ThePersonGivesNoMoreThanTheOwner) {
    using namespace proto::policy;
    owner_allows(std::to_string(view | control | clipboard));
    const auto &full = request("s1"), &look = request("s2"), &chosen = request("s3");
    pc.ask(pc.client, command::ConsentAnswer{"s1", true, 0});
    pc.ask(pc.client, command::ConsentAnswer{"s2", true, 1});
    pc.ask(pc.client, command::ConsentMask{"s3", true, view | files});
    EXPECT_EQ(full.guest.rights, view | control | clipboard);
    EXPECT_EQ(look.guest.rights, view);
    EXPECT_EQ(chosen.guest.rights, view);
}

struct TerminalConsentTest : test::TwoPcs<> {
    test::LanSession joined = test::connect(specialist, pc);
    const proto::terminal::Id id{1, 2, 3};

    // The next answer of this kind that the specialist gets.
    template <class Answer>
    Answer answer() {
        std::optional<Answer> found;
        EXPECT_TRUE(until([&] {
            for (const auto& event : test::sent_to(*specialist.admin))
                if (const auto* output = std::get_if<event::TerminalOutput>(&event))
                    if (const auto* typed = std::get_if<Answer>(&output->message)) found = *typed;
            return found.has_value();
        }));
        return found.value_or(Answer());
    }
};

TEST_F(TerminalConsentTest, LetsTheSpecialistRunCommandsUntilItIsTakenBack) {
    namespace terminal = proto::terminal;
    const platform::Session desk{.id = 1, .user = getuid(), .environment = {}};
    ASSERT_TRUE(platform::set_sessions({&desk, 1}));
    pc.client->identity = platform::window_identity(desk).value();
    const auto ask = [&](terminal::Message message) {
        specialist.ask(specialist.admin, command::Terminal{joined.viewer.session, std::move(message)});
    };
    settle(joined.viewer);
    ask(terminal::Open{terminal::version, id});
    ASSERT_TRUE(until([&] { return joined.host.terminal.is(id); }));
    pc.ask(pc.client, command::TerminalConsent{joined.host.session, {9}, false});  // of another request
    pc.ask(pc.client, command::TerminalConsent{joined.host.session, id, true});
    EXPECT_EQ(answer<terminal::Consent>().seconds, 300);

    ask(terminal::Run{id, 1, 0, "echo ready; sleep 100", 30'000, 1000});
    EXPECT_EQ(as_text(answer<terminal::Output>().data), "ready\n");
    pc.ask(pc.client, command::TerminalConsent{joined.host.session, id, false});
    EXPECT_EQ(answer<terminal::Status>().code, 5);
    ask(terminal::Run{id, 2, 0, "echo again", 30'000, 1000});
    EXPECT_EQ(answer<terminal::Status>().code, 4);
}

TEST_F(TerminalConsentTest, AQuestionThatAnotherOneCoveredComesAgain) {
    auto& other = *(pc.host.seats.incoming[1] = open_seat(pc.host, "s2"));
    for (auto* terminal : {&other.terminal, &joined.host.terminal})
        terminal->receive(proto::terminal::Open{proto::terminal::version, id});
    test::sent_to(*pc.client);
    pc.ask(pc.client, command::TerminalConsent{joined.host.session, id, false});
    std::vector<std::string> asked;
    for (const auto& event : test::sent_to(*pc.client))
        if (const auto* ask = std::get_if<event::TerminalAsk>(&event)) asked.push_back(ask->session);
    EXPECT_THAT(asked, testing::ElementsAre("s2"));
}

TEST_F(TerminalConsentTest, OnlyRequestsLeave) {
    specialist.ask(specialist.admin, command::Terminal{joined.viewer.session, proto::terminal::Consent{id, 300}});
    settle(joined.viewer);
    EXPECT_FALSE(joined.host.terminal.is(id));
}

TEST_F(TerminalConsentTest, TheSpecialistLearnsThatACommandIsTooLongToSend) {
    specialist.ask(
        specialist.admin,
        command::Terminal{joined.viewer.session, proto::terminal::Run{id, 7, 0, std::string(3000, 'x'), 1000, 1000}});
    const auto told = test::sent_to(*specialist.admin);
    const auto& status = std::get<proto::terminal::Status>(std::get<event::TerminalOutput>(told.back()).message);
    EXPECT_EQ(status.run, 7u);
    EXPECT_EQ(status.code, 6);
}

struct FactorTest : test::TwoPcs<> {};

TEST_F(FactorTest, HasFourCharactersAtLeast) {
    specialist.ask(specialist.admin, command::Factor{SecretText("три")});
    EXPECT_THAT(test::texts_to(*specialist.admin), ElementsAre("Код короче 4 символов"));
    specialist.ask(specialist.admin, command::Factor{SecretText("пять")});
    EXPECT_THAT(test::texts_to(*specialist.admin), IsEmpty());
}

TEST_F(FactorTest, IsStillWantedWhenItCouldNotLeave) {
    using Target = HandOutState::Target;
    auto& host = specialist.host;
    auto& run = host.hand_outs[specialist.admin->user];
    run.targets.push_back(std::make_unique<Target>(
        Target{.user = specialist.admin->user,
               .number = "333333333",
               .session = "s1",
               .path = link::PathFollower(loop, path_setup(host, true, [](const auto&) {})),  // not up yet
               .password = {},
               .door = Target::Door::wants_code}));
    specialist.ask(specialist.admin, command::Factor{SecretText("1234")});
    EXPECT_THAT(test::texts_to(*specialist.admin), ElementsAre("333 333 333: код не отправлен"));
    EXPECT_EQ(run.targets[0]->door, Target::Door::wants_code);
}

TEST_F(FactorTest, GoesToNoPcButTheOneThatAskedForIt) {
    test::Workplace other(loop, pool, "333333333");
    other.host.access_hash = *hash_access_password("верный");
    other.host.factor_hash = *hash_access_password("1234");
    const auto looked_at = test::connect(specialist, pc, true), asking = test::connect(specialist, other, true, "s2");
    for (auto* host : {&looked_at.host, &asking.host}) host->guest.stage = Guest::owes_code;
    const auto type = [&](std::optional<std::string> scope) {
        specialist.ask(specialist.admin, command::Factor{SecretText("1234")}, std::move(scope));
    };
    asking.viewer.visit.stage = Visit::wants_code;
    type(looked_at.viewer.session);
    EXPECT_EQ(asking.viewer.visit.stage, Visit::wants_code) << "that window is for the other session alone";
    specialist.ask(specialist.admin, command::SelectScope{looked_at.viewer.session});
    type({});
    EXPECT_TRUE(until([&] { return asking.host.let_in(); }));
    settle(looked_at.viewer);
    EXPECT_EQ(looked_at.host.guest.stage, Guest::owes_code) << "nothing has come there";
}

}  // namespace
}  // namespace qz::host
