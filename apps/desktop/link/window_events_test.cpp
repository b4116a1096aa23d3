#include "desktop/link/window_events.h"

#include <gmock/gmock.h>

#include "channel/commands.h"
#include "channel/sentences.h"
#include "diag/log.h"

using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::Pair;

namespace qz::desktop {
namespace {

struct WindowEventsTest : testing::Test {
    WindowState state;
    WindowEvents tell{state};

    void ask(const std::string& session, const std::string& number, const std::string& name = "Анна 2") {
        tell(
            event::ConsentRequest{session, "Q-Zandrel Client\nНомер: 222222222\nПодключается " + name + "\n" + number});
    }
    void tell_code(const std::string& session, const std::string& code) {
        tell(
            event::Scoped{session, std::make_shared<ServiceEvent>(event::CheckCode{code, !code.empty(), "123456789"})});
    }
};
MATCHER_P(HasId, id, "") { return arg.id == id; }

template <class Command>
constexpr auto place_of = proto::IndexIn<Command, CommandSet::Variant>::value;

TEST_F(WindowEventsTest, EachWishHasItsOutcome) {
    const auto wish = [&](std::uint32_t command) { return state.wishes.push_back({command}), state.wishes.size(); };
    const auto port = wish(place_of<command::SetLanPort>), code = wish(place_of<command::SetAccessFactor>),
               second_port = wish(place_of<command::SetLanPort>);
    tell(event::Outcome{place_of<command::SetAccessFactor>, "Код не сохранился"});
    EXPECT_EQ(state.outcome(code), Outcome::refused);
    EXPECT_EQ(state.said.text, "Код не сохранился");
    EXPECT_TRUE(state.said.problem);
    tell(event::Outcome{place_of<command::SetLanPort>, {}});
    EXPECT_EQ(state.outcome(port), Outcome::done);

    tell.end_of_conversation();
    tell(event::Ready{});
    EXPECT_TRUE(state.waits_for(second_port)) << "what holds isn't known yet";
    const auto third_port = wish(place_of<command::SetLanPort>);
    tell(event::LiveSessions{});
    EXPECT_EQ(state.outcome(second_port), Outcome::lost);
    tell(event::Outcome{place_of<command::SetLanPort>, {}});
    EXPECT_EQ(state.outcome(third_port), Outcome::done);
}

TEST_F(WindowEventsTest, ASpecialistHasOneRequest) {
    ask("s1", "123456789");
    const auto declined_at = state.requests.at(0).declined_at;
    ask("s2", "987 654 321");
    advance_clock(5s);
    ask("s1", "123456789");  // repeated by the service
    EXPECT_THAT(state.requests, ElementsAre(HasId("s1"), HasId("s2")));
    EXPECT_EQ(state.requests[0].declined_at, declined_at);
    EXPECT_EQ(state.requests[1].name, "Анна 2");
    EXPECT_EQ(state.requests[1].number, "987654321");
    ask("s3", "123456789");
    EXPECT_THAT(state.requests, ElementsAre(HasId("s2"), HasId("s3")));
    ask("s4", "123456789", "Борис");  // at the same PC
    EXPECT_THAT(state.requests, ElementsAre(HasId("s2"), HasId("s3"), HasId("s4")));
    tell(event::WaitingRequests{{{"s3", ""}}});
    EXPECT_THAT(state.requests, ElementsAre(HasId("s3")));
}

TEST_F(WindowEventsTest, CountsTheTimeOfASessionThatBeganBeforeTheWindow) {
    tell(event::LiveSessions{{"s1"}});
    const auto seen = state.in_session_since;
    tell(event::StatusLine{"Сеанс идёт уже 0 с"});
    EXPECT_EQ(state.in_session_since, seen);
    tell(event::StatusLine{"Сеанс идёт уже 3600 с"});
    EXPECT_GE(elapsed(state.in_session_since), 1h);
    EXPECT_EQ(state.said.count, 0u);
}

TEST_F(WindowEventsTest, RemembersWhomNobodyAnswered) {
    const auto over = [&](const std::vector<std::string>& live) {
        tell(event::LiveSessions{live});
        tell(event::Notice{"Q-Zandrel Client\nНомер: 123456789\nСеанс закрыт"});
    };
    ask("s1", "123456789");
    over({});
    tell(event::WaitingRequests{});
    EXPECT_THAT(state.missed, ElementsAre(Field(&MissedRequest::name, "Анна 2")));
    EXPECT_EQ(state.said.count, 0u) << "nobody was in a session";

    ask("s2", "123456789");
    tell(event::WaitingRequests{});
    tell(event::LiveSessions{{"s2"}});  // he had the password
    EXPECT_THAT(state.missed, ElementsAre(HasId("s1")));
    over({});
    EXPECT_EQ(state.said.text, "Сеанс закрыт");
}

TEST_F(WindowEventsTest, AnAnswerThatTheServiceRefusesLeavesItsQuestion) {
    ask("s1", "123456789");
    ask("s2", "987654321");
    tell.answered("s1");
    EXPECT_THAT(state.requests, ElementsAre(HasId("s2")));
    tell(event::Outcome{place_of<command::ConsentAnswer>, "Не сейчас"});
    EXPECT_THAT(state.requests, ElementsAre(HasId("s2"), HasId("s1")));

    tell.answered("s1");
    tell(event::WaitingRequests{{{"s2", ""}}});  // it was taken
    tell(event::LiveSessions{{"s1"}});
    tell(event::TerminalAsk{"s1", {7}});
    tell.answered_terminal(true);
    EXPECT_FALSE(state.terminal);
    tell(event::Outcome{place_of<command::TerminalConsent>, "Не сейчас"});
    EXPECT_TRUE(state.terminal);
    EXPECT_THAT(state.requests, ElementsAre(HasId("s2")));

    tell.answered_terminal(true);
    tell(event::Outcome{place_of<command::SetLanPort>, "Не сейчас"});
    EXPECT_FALSE(state.terminal);
}

TEST_F(WindowEventsTest, FollowsASessionFromTheQuestionToItsEnd) {
    ask("s1", "123456789");
    tell_code("s1", "654321");
    tell(event::LiveSessions{{"s1"}});
    EXPECT_THAT(state.requests, IsEmpty());
    ASSERT_THAT(state.sessions, ElementsAre(HasId("s1")));
    EXPECT_EQ(state.sessions[0].name, "Анна 2");
    tell(event::IncomingSessions{{{"s1", "Анна", "123456789", true, 3, false}}});
    EXPECT_EQ(state.sessions[0].rights, 3u);
    EXPECT_THAT(state.check_codes, ElementsAre(Pair("s1", Field(&CheckCode::digits, "654321"))));
    EXPECT_FALSE(state.code_to_compare("s1")) << "it stood with the question";

    tell(event::StatusLine{"Сеанс записывается"});
    tell(event::Chat{"s1", "Анна", false, "Добрый день"});
    tell(event::TerminalAsk{"s1", {}});
    EXPECT_TRUE(state.recorded);
    EXPECT_EQ(state.unread, 1u);
    tell(event::StatusLine{"Специалист не видит экран: рабочий стол работает на Wayland"});
    EXPECT_FALSE(state.unseen.empty());
    tell(event::StatusLine{"Специалист снова видит экран"});
    EXPECT_TRUE(state.unseen.empty());

    tell(event::LiveSessions{});
    EXPECT_TRUE(state.session_ended);
    EXPECT_FALSE(state.recorded || state.terminal || state.unread);
    EXPECT_THAT(state.check_codes, IsEmpty());
    EXPECT_THAT(state.chat, IsEmpty());
    state.session_ended = false;  // hidden
    tell(event::LiveSessions{});
    EXPECT_FALSE(state.session_ended);
}

// Others may call under the same number, and go on and on.
TEST_F(WindowEventsTest, KeepsTheCodeOfEachSession) {
    tell_code("s1", "");  // he comes with the password, and is never asked about
    tell(event::LiveSessions{{"s1"}});
    ask("s2", "123456789");
    for (int i = 0; i < 1000; ++i) tell_code("stranger " + std::to_string(i), "654321");
    EXPECT_EQ(state.check_codes.at("s1").digits, "");
    EXPECT_LE(state.check_codes.size(), 101u);
}

// Some servers have the keys agreed only then.
TEST_F(WindowEventsTest, ACodeThatComesAfterTheAnswerIsShownForAMinute) {
    ask("s1", "123456789");
    EXPECT_FALSE(state.can_let_in(state.requests.at(0)));
    advance_clock(3s);
    EXPECT_TRUE(state.can_let_in(state.requests.at(0)));
    tell.answered("s1");
    tell(event::LiveSessions{{"s1"}});
    EXPECT_TRUE(state.open_to_forgery());
    tell_code("s1", "654321");
    EXPECT_FALSE(state.open_to_forgery());
    ASSERT_TRUE(state.code_to_compare("s1"));
    advance_clock(60s);
    EXPECT_FALSE(state.code_to_compare("s1"));

    tell_code("s2", "111111");  // of one who types the password two minutes later
    advance_clock(120s);
    tell(event::LiveSessions{{"s1", "s2"}});
    EXPECT_TRUE(state.code_to_compare("s2"));
}

TEST_F(WindowEventsTest, ACodeWithoutItsSessionCountsOnlyFromAnOlderService) {
    const event::CheckCode code{"654321", true, "123456789"};
    ask("s1", "123456789");
    tell(code);
    EXPECT_EQ(state.check_codes.at("s1").digits, "654321");
    ask("s2", "987654321");
    tell(event::CheckCode{"111111", true, "987654321"});
    EXPECT_FALSE(state.check_codes.contains("s2")) << "whose is it?";
    tell_code("s3", "222222");  // a newer one: what it tells without a session isn't meant for the window
    tell(event::WaitingRequests{{{"s1", ""}}});
    tell(code);
    EXPECT_FALSE(state.check_codes.contains("s1"));
}

// The service greets again when its server returns.
TEST_F(WindowEventsTest, OnlyANewConversationBeginsAfresh) {
    tell(event::Ready{"123456789", false, ""});
    tell(event::AutoUpdate{true, {}});
    tell(event::LiveSessions{{"s1"}});
    tell(event::StatusLine{"Клавиатура и мышь этого ПК выключены специалистом"});
    tell(event::Ready{"987654321", true, ""});
    EXPECT_EQ(state.number, "987654321");
    EXPECT_TRUE(state.password_set && state.input_off && state.auto_update);
    tell.end_of_conversation();
    EXPECT_FALSE(state.linked);
    tell(event::Ready{"987654321", true, ""});
    EXPECT_FALSE(state.input_off || state.auto_update);
}

TEST_F(WindowEventsTest, AChatKeepsItsTimesThroughABreak) {
    tell(event::LiveSessions{{"s1"}});
    tell(event::Chat{"s1", "Анна", false, "ok"});
    const auto at = state.chat.at(0).at;
    tell(event::ChatHistory{"s1", "Анна", {{true, "ok"}, {false, "ok"}, {false, "ok"}}});
    EXPECT_THAT(state.chat, ElementsAre(Field(&ChatLine::at, std::nullopt), Field(&ChatLine::at, at),
                                        Field(&ChatLine::at, std::nullopt)));
}

TEST_F(WindowEventsTest, NoticesAreReadBelowTheirTitle) {
    const std::string title = "Q-Zandrel Client\nНомер: 123456789\n";
    const struct {
        std::string notice, said;
        bool password_set;
    } cases[]{
        {title + "Файл «Пароль доступа задан» получен", "Файл «Пароль доступа задан» получен", false},
        {title + "Пароль доступа задан. Новые сеансы идут по нему.", "Пароль доступа задан. Новые сеансы идут по нему.",
         true},
        {title + "раз\r\n\n  два ", "раз · два", true},
        {"Q-Zandrel Admin\nТуннель: закрыт", "Туннель: закрыт", true},
    };
    for (const auto& test : cases) {
        tell(event::Notice{test.notice});
        EXPECT_EQ(state.said.text, test.said);
        EXPECT_EQ(state.password_set, test.password_set) << test.said;
    }
    tell(event::Notice{title + "Путь: реле"});
    tell(event::Notice{title + "Канал управления открыт"});
    EXPECT_EQ(state.path, "Путь: реле");
    tell(event::Notice{title + std::string(sentence::made_from_image)});
    EXPECT_EQ(state.why_new, sentence::made_from_image) << "stays beside the number";
    EXPECT_EQ(state.said.text, "Туннель: закрыт") << "these are for the log";
    tell(event::StatusLine{"Получен файл от «Анна»: отчёт.txt"});
    EXPECT_TRUE(state.said.file_came);
}

TEST_F(WindowEventsTest, OffersOnlyNewerVersionsOfThisProgram) {
    const struct {
        std::string offered;
        std::uint8_t component, state;
    } cases[]{{"0.72a24", 1, 0}, {"0.71", 1, 0}, {"0.72", 1, 1}, {"0.72b1", 1, 1}, {"soon", 1, 0}, {"9.0", 2, 0}};
    for (const auto& test : cases) {
        tell(event::UpdateNotice{test.component, "0.72a24", test.offered, 1, 1, 0, {}});
        EXPECT_EQ(state.update->state, test.state) << test.offered;
        EXPECT_EQ(state.update->version.has_value(), test.state == 1) << test.offered;
    }
}

TEST_F(WindowEventsTest, NotesEachFileOnce) {
    std::vector<std::string> log;
    forward_log([&](std::string_view line) { log.emplace_back(line); });
    for (const std::uint64_t done : {0, 65536, 131072})
        tell(event::FileProgress{"a.txt", done, 200000, false, false, 0, 0});
    EXPECT_THAT(state.files_on_their_way, ElementsAre("a.txt"));
    tell(event::FileProgress{"a.txt", 200000, 200000, true, true, 0, 0});
    EXPECT_THAT(state.files_on_their_way, IsEmpty());
    forward_log({});
    EXPECT_THAT(log, ElementsAre("Получаю файл a.txt…", "a.txt получен"));
}

}  // namespace
}  // namespace qz::desktop
