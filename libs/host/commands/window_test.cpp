#include "host/commands/commands.h"
#include "host/engine/set_up.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/session_lists.h"
#include "support/person.h"
#include "support/session.h"

namespace qz::host {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct WindowTest : test::TwoPcs<> {
    // Everything that a new program is told at its start.
    std::vector<ServiceEvent> greeting(test::Workplace& pc, Role role) {
        const auto program = test::connect_program(role);
        pc.ask(program, command::Hello{});
        EXPECT_EQ(pc.host.programs.back(), program);
        return test::sent_to(*program);
    }
};

template <class... Events>
std::vector<std::size_t> kinds() {
    return {proto::IndexIn<Events, ServiceEvent::Variant>::value...};
}
std::vector<std::size_t> kinds(const std::vector<ServiceEvent>& events) {
    std::vector<std::size_t> kinds;
    for (const auto& event : events) kinds.push_back(event.index());
    return kinds;
}
template <class Event>
std::vector<Event> all(const std::vector<ServiceEvent>& events) {
    std::vector<Event> found;
    for (const auto& event : events)
        if (const auto* typed = std::get_if<Event>(&event)) found.push_back(*typed);
    return found;
}

TEST_F(WindowTest, ShowsThePersonTheStateOfHisPcInOrder) {
    using namespace event;
    test::write_text(pc.folder / "access_profile", "20");
    std::filesystem::permissions(pc.folder / "access_profile", std::filesystem::perms(0600));
    pc.host.files_allowed = false;  // though that could not be kept
    const auto told = greeting(pc, Role::Client);
    EXPECT_EQ(kinds(told), (kinds<Ready, UpdateNotice, LinkState, LanOnly, LanDiscovery, LanDirect, LanPort,
                                  SoundCapture, PasswordRights, AccessMode, AllowedDevices, IdleLimit, FilesReceive,
                                  FilePolicy, LockOnEnd, TunnelPolicy, LanAllow, LiveSessions>()));
    EXPECT_EQ(all<PasswordRights>(told).at(0).mask, 20u);
    EXPECT_EQ(all<FilePolicy>(told).at(0).direction, 2);
    EXPECT_FALSE(all<FilesReceive>(told).at(0).on);
}

TEST_F(WindowTest, SaysThatAServiceStartedByHandDoesNotRenewItself) {
    const auto window = test::connect_program(Role::Client);
    pc.ask(window, command::UpdateCheck{});
    pc.ask(window, command::UpdateApply{});
    const auto told = all<event::UpdateNotice>(test::sent_to(*window));
    ASSERT_EQ(told.size(), 2u);
    for (const auto& notice : told) EXPECT_EQ(notice.note, "Эта служба запущена вручную и сама не обновляется");
}

TEST_F(WindowTest, ShowsThePersonWhoWaitsForHisAnswer) {
    auto& seat = pc.host.seats.incoming[1] = open_seat(pc.host, "s1");
    seat->peer_name = "Анна";
    seat->guest.stage = Guest::asks_person;
    seat->guest.question = "Подключается Анна\n123456789";
    seat->chat.history = {{false, "Добрый день"}};
    const auto told = greeting(pc, Role::Client);
    EXPECT_EQ(all<event::SpecialistName>(told).at(0).name, "Анна");
    EXPECT_EQ(all<event::ConsentRequest>(told).at(0).text, seat->guest.question);
    EXPECT_EQ(all<event::ChatHistory>(told).at(0).lines.at(0).text, "Добрый день");
}

TEST_F(WindowTest, SaysHowLongSomebodyHasBeenHere) {
    test::connect(specialist, pc);
    ASSERT_TRUE(until([&] { return !pc.host.person.live.empty(); }));
    advance_clock(10min);
    const auto told = all<event::StatusLine>(greeting(pc, Role::Client));
    ASSERT_EQ(told.size(), 1u);
    EXPECT_THAT(told[0].text, testing::StartsWith("Сеанс идёт уже 60"));
}

// Both are logged on, one of them is at the screen.
TEST_F(WindowTest, TellsNobodyElseWhoWorksOnThePc) {
    constexpr std::uint32_t anna = 47111, boris = 47112;
    const auto session = test::connect(specialist, pc).host.session;
    const auto& seat = pc.host.seats.incoming[0];
    seat->chat.history = {{false, "Добрый день", anna}};
    test::sit_down(anna);
    const auto window = test::connect_program(Role::Client), specialists = test::connect_program(Role::Admin);
    window->user = specialists->user = boris;
    for (const auto& program : {window, specialists}) pc.ask(program, command::Hello{});
    EXPECT_THAT(all<event::ChatHistory>(test::sent_to(*window)), IsEmpty());
    tell_client(pc.host, "Файл получен");
    announce_live_sessions(pc.host);
    const auto told = test::sent_to(*window);
    ASSERT_EQ(kinds(told), kinds<event::LiveSessions>());
    EXPECT_THAT(all<event::LiveSessions>(told)[0].sessions, IsEmpty());
    pc.ask(specialists, command::ChatSendTo{session, "Это не мой сеанс"});
    pc.ask(specialists, command::Hangup{session});
    ASSERT_TRUE(seat);
    EXPECT_EQ(seat->chat.history.size(), 1u);

    test::sit_down(boris);
    seat->chat.history.push_back({false, "Кто здесь?", boris});
    pass(1s);
    std::vector<event::ChatHistory> chats;
    ASSERT_TRUE(until([&] { return !(chats = all<event::ChatHistory>(test::sent_to(*window))).empty(); }));
    ASSERT_EQ(chats[0].lines.size(), 1u) << "what was said to Anna is hers";
    EXPECT_EQ(chats[0].lines[0].text, "Кто здесь?");
}

TEST_F(WindowTest, WhoHasLeftTheScreenLearnsWhatEndsThere) {
    constexpr std::uint32_t anna = 47111, boris = 47112;
    pc.client->user = anna;
    test::sit_down(anna);
    auto& viewer = test::connect(specialist, pc).viewer;
    viewer.path.send_control(proto::control::RecordingNotice{true});
    EXPECT_TRUE(until_told(*pc.client, "Сеанс записывается"));
    test::sit_down(boris);
    ASSERT_TRUE(until([&] { return !pc.client->at_screen; }));
    viewer.path.send_control(proto::control::RecordingNotice{false});
    EXPECT_TRUE(until_told(*pc.client, "Запись сеанса остановлена"));
}

// It is in both lists then, and another user's in one of them.
TEST_F(WindowTest, ThePersonEndsASessionThatWasDialledFromThisVeryPc) {
    constexpr std::uint32_t anna = 47111, boris = 47112;
    pc.client->user = anna;
    test::sit_down(anna);
    const auto [viewer, host] = test::connect(pc, pc);
    viewer.user = boris;
    pc.ask(pc.client, command::Hangup{host.session});
    EXPECT_FALSE(pc.host.seats.incoming[0]);
}

TEST_F(WindowTest, ADamagedListOfSubnetsLetsNobodyInAndIsTold) {
    test::write_text(pc.folder / "lan_allow", "192.168.1.0/24\n192.168.");
    const auto prepared = prepare(pc.host.cfg, {});
    ASSERT_TRUE(prepared) << prepared.error().text;
    EXPECT_FALSE(lan_allow::allows(prepared->lan_allowed, asio::ip::make_address("192.168.1.5")));
    const auto window = test::connect_program(Role::Client);
    pc.ask(window, command::Hello{});
    EXPECT_THAT(test::texts_to(*window), testing::Contains(testing::HasSubstr("подсетей не читается")));
}

TEST_F(WindowTest, RepeatsAQuestionForTheTerminalWhileItStands) {
    namespace terminal = proto::terminal;
    auto& seat = *(pc.host.seats.incoming[0] = open_seat(pc.host, "s1"));
    EXPECT_THAT(all<event::TerminalAsk>(greeting(pc, Role::Client)), IsEmpty());
    seat.terminal.receive(terminal::Open{terminal::version, {7}});
    const auto asked = all<event::TerminalAsk>(greeting(pc, Role::Client));
    ASSERT_EQ(asked.size(), 1u);
    EXPECT_EQ(asked[0].request, terminal::Id{7});
    seat.terminal.revoke();
    EXPECT_THAT(all<event::TerminalAsk>(greeting(pc, Role::Client)), IsEmpty());
}

TEST_F(WindowTest, ShowsBothTheCheckCodeOfASessionOfTheLocalNetwork) {
    const auto joined = test::connect(specialist, pc, true);
    joined.viewer.lan->code = joined.host.lan->code = 1234;
    for (auto* place : {&specialist, &pc}) {
        const auto codes = all<event::CheckCode>(greeting(*place, place == &pc ? Role::Client : Role::Admin));
        ASSERT_EQ(codes.size(), 1u);
        EXPECT_EQ(codes[0].code, "001234");
    }
}

TEST_F(WindowTest, RepeatsThatAPersonIsRecordedAndCanNotType) {
    auto& seats = pc.host.seats.incoming;
    for (const int place : {0, 1}) seats[place] = open_seat(pc.host, place ? "s2" : "s1");
    EXPECT_THAT(all<event::StatusLine>(greeting(pc, Role::Client)), IsEmpty());
    seats[1]->recorded = pc.host.person.input_off = true;
    const auto told = all<event::StatusLine>(greeting(pc, Role::Client));
    ASSERT_EQ(told.size(), 2u);
    EXPECT_EQ(told[0].text, "Сеанс записывается");
    EXPECT_EQ(told[1].text, "Клавиатура и мышь этого ПК выключены специалистом");
}

TEST_F(WindowTest, ShowsTheSpecialistTheSessionThatHeLooksAtLast) {
    for (const char* session : {"s1", "s2", "s3"}) {
        auto seat = open_seat(specialist.host, session);
        seat->outgoing_to = "222222222";
        specialist.host.seats.outgoing.push(std::move(seat));
    }
    const auto order = [&] {
        std::vector<std::string> sessions;
        for (auto& status : all<event::SeatStatus>(greeting(specialist, Role::Admin)))
            sessions.push_back(status.session);
        return sessions;
    };
    EXPECT_THAT(order(), ElementsAre("s2", "s3", "s1"));

    specialist.ask(specialist.admin, command::SelectScope{"s2"});
    const auto told = all<event::SeatStatus>(test::sent_to(*specialist.admin));
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told[0].text, "Q-Zandrel Admin\nНомер: 111111111\n222222222\nСеанс продолжается");
    EXPECT_THAT(order(), ElementsAre("s1", "s3", "s2"));

    specialist.ask(specialist.admin, command::SelectScope{"gone"});
    EXPECT_THAT(test::sent_to(*specialist.admin), IsEmpty());
}

TEST_F(WindowTest, TellsTheSpecialistWhoComesBackWhatASessionWaitsFor) {
    auto owned = open_seat(specialist.host, "s1");
    Seat& seat = *owned;
    seat.outgoing_to = "222222222";
    specialist.host.seats.outgoing.push(std::move(owned));
    const auto told = [&] {
        specialist.ask(specialist.admin, command::SelectScope{"s1"});
        const auto turned = all<event::SeatStatus>(test::sent_to(*specialist.admin)),
                   began = all<event::SeatStatus>(greeting(specialist, Role::Admin));
        EXPECT_EQ(turned.at(0).text, began.at(0).text);
        return turned.at(0);
    };
    seat.opened = false;
    seat.visit.stage = Visit::asks_person;
    EXPECT_TRUE(told().needs_consent);
    EXPECT_THAT(told().text, HasSubstr("Ждём разрешения"));
    seat.opened = true;  // the person has agreed
    EXPECT_FALSE(told().needs_consent);
    EXPECT_THAT(told().text, HasSubstr("Сеанс продолжается"));
}

}  // namespace
}  // namespace qz::host
