// Commands of a program that go into a session, or need none.
#include <latch>

#include "host/commands/commands.h"
#include "platform/as_user.h"
#include "support/ports.h"
#include "support/session.h"

namespace qz::host {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct SessionCommandsTest : test::TwoPcs<> {
    test::LanSession joined = test::connect(specialist, pc);
    SessionCommandsTest() {
        settle(joined.viewer);
        forget();
    }
    template <class Command>
    std::vector<std::string> answer(Command command, std::optional<std::string> scope = {}) {
        specialist.ask(specialist.admin, std::move(command), std::move(scope));
        return test::texts_to(*specialist.admin);
    }
    static std::vector<std::string> lines(const std::deque<ChatBox::Line>& history) {
        std::vector<std::string> lines;
        for (const auto& line : history) lines.push_back(line.text);
        return lines;
    }
};

TEST_F(SessionCommandsTest, ChatGoesBothWays) {
    answer(command::ChatSend{"  Добрый день\n"});
    answer(command::ChatSend{" \n "});
    pc.ask(pc.client, command::ChatSend{std::string(401, 'x')});
    pc.ask(pc.admin, command::ChatSendTo{"another session", "?"});
    pc.ask(pc.admin, command::ChatSendTo{joined.host.session, "!"});
    const std::vector<std::string> own{"Добрый день"}, theirs{std::string(400, 'x'), "!"};
    ASSERT_TRUE(until([&] { return joined.viewer.chat.history.size() == 3 && joined.host.chat.history.size() == 3; }));
    EXPECT_THAT(lines(joined.viewer.chat.history), testing::UnorderedElementsAre(own[0], theirs[0], theirs[1]));
    EXPECT_THAT(lines(joined.host.chat.history), testing::UnorderedElementsAre(own[0], theirs[0], theirs[1]));
}

TEST_F(SessionCommandsTest, WhoStillWaitsToBeLetInReadsNoChat) {
    test::connect(specialist, pc, true, "lan-2222222222222222").host.guest.stage = Guest::asks_person;
    pc.ask(pc.client, command::ChatSend{"Добрый день"});
    EXPECT_THAT(lines(joined.host.chat.history), ElementsAre("Добрый день"));
    EXPECT_THAT(pc.host.seats.by_session("lan-2222222222222222")->chat.history, IsEmpty());
}

TEST_F(SessionCommandsTest, TheOtherPcDoesWhatItIsTold) {
    pc.host.access_hash = "set";
    joined.host.guest.rights |= proto::policy::processes;
    const struct {
        std::function<void()> ask;
        std::string person_reads;
    } cases[]{
        {[&] { answer(command::SetRecordingNotice{true}); }, "Сеанс записывается"},
        {[&] { answer(command::KillProcess{4}); }, "Специалист: такой процесс не трогаем"},
        {[&] { answer(command::Lock{}); }, "Команда не выполнена: блокировка"},
        {[&] { answer(command::SignOut{}); }, "Команда не выполнена: выход"},
        {[&] { answer(command::PowerOff{}); }, "Команда не выполнена: выключение"},
        {[&] { answer(command::Reboot{}); }, "Команда не выполнена: перезагрузка"},
    };
    for (const auto& [ask, person_reads] : cases) {
        ask();
        EXPECT_TRUE(until_told(*pc.client, person_reads)) << person_reads;
    }
    answer(command::SetSound{true});
    answer(command::SetQualityMode{2});
    EXPECT_TRUE(until([&] { return joined.host.sound_wanted && joined.host.quality.mode() == 2; }));

    const auto answered = [&]<class Event>(const Event*) {
        return until([&] {
            return std::ranges::any_of(test::sent_to(*specialist.admin), [](const ServiceEvent& event) {
                const auto* scoped = std::get_if<event::Scoped>(&event);
                return std::holds_alternative<Event>(scoped ? *scoped->event : event);
            });
        });
    };
    specialist.ask(specialist.admin, command::PeerPing{7});
    EXPECT_TRUE(answered((event::PeerPong*)nullptr));
    specialist.ask(specialist.admin, command::AskDiagnostics{});
    EXPECT_TRUE(answered((event::Diagnostics*)nullptr));
}

TEST_F(SessionCommandsTest, OneDiagnosticsCardIsMadeAtATime) {
    std::latch free(1);
    for (int i = 0; i < 4; ++i) pool.post([&] { free.wait(); });
    for (int i = 0; i < 50; ++i) specialist.ask(specialist.admin, command::AskDiagnostics{});
    settle(joined.viewer);
    free.count_down();
    int cards = 0;
    const auto count = [&] {
        for (const auto& event : test::sent_to(*specialist.admin))
            if (const auto* scoped = std::get_if<event::Scoped>(&event))
                cards += std::holds_alternative<event::Diagnostics>(*scoped->event);
        return cards;
    };
    EXPECT_TRUE(until(count));
    settle(joined.viewer);
    EXPECT_EQ(count(), 1);
}

TEST_F(SessionCommandsTest, TheSpecialistReadsWhatHisCommandCameTo) {
    EXPECT_THAT(answer(command::SetInputLock{true}), ElementsAre("Выключение ввода на том ПК запрошено"));
    EXPECT_THAT(answer(command::Reboot{}),
                ElementsAre("Перезагрузка запрошена", "Когда тот ПК снова включится, подключитесь ещё раз"));
    EXPECT_THAT(answer(command::DiskList{std::string(241, 'x')}), ElementsAre("Путь слишком длинный"));
    EXPECT_THAT(answer(command::InviteCreate{}), IsEmpty());
    EXPECT_TRUE(until_told(*specialist.admin, "Приглашение: пригласить можно только в открытый сеанс через сервер"));
    specialist.ask(specialist.admin, command::Connect{"127.0.0.1"});
    EXPECT_TRUE(until_told(*specialist.admin, "Сеанс с этим ПК уже открыт"));
    settle(joined.viewer);
    EXPECT_TRUE(joined.host.input_locked);
}

TEST_F(SessionCommandsTest, APcIsDialledOnceAlsoWhileHeLooksAtAnother) {
    test::connect(specialist, pc, false, "lan-2222222222222222");
    joined.viewer.lan->peer.address(asio::ip::make_address("127.0.0.2"));
    specialist.ask(specialist.admin, command::Connect{"127.0.0.1"}, joined.viewer.session);
    EXPECT_TRUE(until_told(*specialist.admin, "Сеанс с этим ПК уже открыт"));
}

// It would seem to run for ever.
TEST_F(SessionCommandsTest, ACommandThatTheOtherPcDoesNotHeedYetIsRefusedHere) {
    namespace terminal = proto::terminal;
    const auto session = test::connect(specialist, pc, true, "lan-2222222222222222").viewer.session;
    test::sent_to(*specialist.admin);
    specialist.ask(specialist.admin, command::Terminal{session, terminal::Run{{}, 1, 0, "ls", 1000, 1000}});
    const auto told = test::sent_to(*specialist.admin);
    ASSERT_EQ(told.size(), 1u);
    const auto& answer = std::get<event::TerminalOutput>(told.front());
    EXPECT_EQ(answer.session, session);
    EXPECT_EQ(std::get<terminal::Status>(answer.message).run, 1u);
}

TEST_F(SessionCommandsTest, ASpecialistNeitherSeesNorSteersTheSessionsOfOtherUsers) {
    const auto stranger = test::connect_program(Role::Admin);
    stranger->user = specialist.admin->user + 1;
    const auto& session = joined.viewer.session;
    specialist.ask(stranger, command::Hello{});
    for (const auto& told : test::sent_to(*stranger)) {
        EXPECT_FALSE(std::holds_alternative<event::SeatStatus>(told));
        if (const auto* live = std::get_if<event::LiveSessions>(&told)) EXPECT_THAT(live->sessions, IsEmpty());
    }

    specialist.ask(stranger, command::SetInputLock{true});
    specialist.ask(stranger, command::SetInputLock{true}, session);
    specialist.ask(stranger, command::Terminal{session, proto::terminal::Open{proto::terminal::version, {}}});
    specialist.ask(stranger, command::SelectScope{session});
    specialist.ask(stranger, command::Hangup{session});
    pc.ask(pc.client, command::ChatSend{"Добрый день"});
    settle(joined.viewer);
    EXPECT_FALSE(joined.host.input_locked || joined.host.terminal.is({}));
    EXPECT_TRUE(until([&] { return !joined.viewer.chat.history.empty(); }));
    EXPECT_THAT(test::sent_to(*stranger), IsEmpty());
}

TEST_F(SessionCommandsTest, ACommandForASessionThatHasEndedReachesNoOther) {
    EXPECT_THAT(answer(command::SetInputLock{true}, "ended"), IsEmpty());
    EXPECT_THAT(answer(command::Reboot{}, "ended"), IsEmpty());
    EXPECT_THAT(answer(command::DiskList{""}, "ended"), ElementsAre("Нет сеанса"));
    settle(joined.viewer);
    EXPECT_FALSE(joined.host.input_locked);
}

TEST_F(SessionCommandsTest, HangingUpEndsBothSides) {
    const auto session = joined.viewer.session;
    specialist.admin->outbox->show(event::Frame{{1, 1, std::make_shared<const Bytes>(4)}});
    specialist.ask(specialist.admin, command::Hangup{session});
    EXPECT_TRUE(specialist.host.seats.outgoing.empty());
    EXPECT_FALSE(specialist.admin->outbox->picture_waits());
    EXPECT_THAT(test::texts_to(*specialist.client), IsEmpty()) << "somebody may work on that PC, too";
    EXPECT_TRUE(until([&] { return !pc.host.seats.by_session(session); }));
}

TEST_F(SessionCommandsTest, NoPictureComesAfterTheEndThatTheOtherPcMade) {
    specialist.admin->outbox->show(event::Frame{{1, 1, std::make_shared<const Bytes>(4)}});
    pc.end_sessions();
    EXPECT_TRUE(until([&] { return specialist.host.seats.outgoing.empty(); }));
    EXPECT_FALSE(specialist.admin->outbox->picture_waits());
}

TEST_F(SessionCommandsTest, ForwardedPortsAreListed) {
    const auto local_port = test::free_port();
    specialist.ask(specialist.admin, command::TunnelOpen{local_port, " 127.0.0.1 ", 80});
    auto told = test::sent_to(*specialist.admin);
    ASSERT_EQ(told.size(), 1u);
    const auto& open = std::get<event::Tunnels>(told[0]).forwards.at(0);
    EXPECT_EQ(std::tuple(open.local_port, open.host, open.remote_port), std::tuple(local_port, "127.0.0.1", 80));

    EXPECT_THAT(answer(command::TunnelOpen{local_port, "127.0.0.1", 81}),
                ElementsAre("Туннель: этот порт уже проброшен"));
    specialist.ask(specialist.admin, command::TunnelClose{local_port});
    told = test::sent_to(*specialist.admin);
    EXPECT_THAT(std::get<event::Tunnels>(told.at(0)).forwards, IsEmpty());
}

TEST_F(SessionCommandsTest, AForwardedPortStaysWithItsSession) {
    asio::ip::tcp::acceptor service(loop, {asio::ip::address_v4::loopback(), 0});
    service.non_blocking(true);
    const auto local_port = test::free_port();
    test::Workplace other(loop, pool, "333333333");
    const auto elsewhere = test::connect(specialist, other, false, "elsewhere");
    joined.host.guest.rights = elsewhere.host.guest.rights = 0xffff;
    const auto opened_by = [](const Seat& seat) { return seat.tunnels.has_value(); };

    specialist.ask(specialist.admin, command::TunnelOpen{local_port, "127.0.0.1", service.local_endpoint().port()},
                   joined.viewer.session);
    specialist.ask(specialist.admin, command::SelectScope{"elsewhere"}, "elsewhere");
    asio::ip::tcp::socket program(loop);
    program.connect({asio::ip::address_v4::loopback(), local_port});
    EXPECT_TRUE(until([&] { return opened_by(joined.viewer) || opened_by(elsewhere.viewer); }));
    EXPECT_FALSE(opened_by(elsewhere.viewer));

    forget();
    specialist.ask(specialist.admin, command::Hangup{joined.viewer.session});
    test::live(loop, 1s);
    EXPECT_THAT(specialist.host.forwards.list(), IsEmpty());
    EXPECT_TRUE(std::ranges::any_of(test::sent_to(*specialist.admin), [](const ServiceEvent& event) {
        return std::holds_alternative<event::Tunnels>(event);
    }));
}

TEST_F(SessionCommandsTest, AForwardedPortTakesNoOtherPersonOnThisPcAlong) {
    if (geteuid() != 0) GTEST_SKIP() << "needs other users";
    const auto local_port = test::free_port();
    specialist.ask(specialist.admin, command::TunnelOpen{local_port, "127.0.0.1", 80});
    for (const auto& [user, comes_through] : {std::pair(65534u, false), std::pair(1u, true)}) {
        asio::ip::tcp::socket program(loop);
        (void)platform::as_user(platform::find_user(user).value(), [&]() -> Result<> {
            program.connect({asio::ip::address_v4::loopback(), local_port});
            return {};
        });
        program.non_blocking(true);
        EXPECT_TRUE(until([&] {
            std::uint8_t byte;
            boost::system::error_code now;
            program.read_some(asio::buffer(&byte, 1), now);
            return now != asio::error::would_block || joined.viewer.tunnels;
        }));
        EXPECT_EQ(joined.viewer.tunnels.has_value(), comes_through) << user;
    }
}

TEST_F(SessionCommandsTest, OnlyAKnownPcCanBeSwitchedOn) {
    EXPECT_THAT(answer(command::Wake{"12 345 678"}), ElementsAre("нет номера"));
    EXPECT_THAT(answer(command::Wake{"123-456-789"}),
                ElementsAre("адрес для пробуждения ещё не известен. Он появляется после сеанса с этим компьютером."));
    test::write_text(specialist.folder / "wake/123456789", "12345");
    EXPECT_THAT(answer(command::Wake{"123-456-789"}), ElementsAre("адрес для пробуждения повреждён"));
    EXPECT_THAT(answer(command::WakeLan{"01:23:45:67:89"}), ElementsAre("MAC-адрес не разобран"));
}

}  // namespace
}  // namespace qz::host
