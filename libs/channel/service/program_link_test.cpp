#include "channel/service/program_link.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <boost/asio/local/connect_pair.hpp>
#include <boost/asio/local/stream_protocol.hpp>
#include <boost/asio/write.hpp>
#include <filesystem>

#include "channel/picture_ring.h"
#include "channel/replies.h"
#include "diag/tasks.h"
#include "support/hex.h"
#include "support/person.h"
#include "support/run.h"

using namespace qz;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr GatePass gate{7, 7, 7};

struct LinkTest : testing::Test {
    test::ScratchDir folder;
    test::ScratchVariable state{"QZ_CLIENT_DIR", folder.path()}, root{"QZ_PLATFORM_ROOT", folder.path()};
    Loop loop;
    std::vector<HostCmd> commands;
    bool host_runs = true;
    std::uint32_t user = platform::own_user();  // of the programs that connect
    HostCommands host = [this](HostCmd command) {
        if (host_runs) commands.push_back(std::move(command));
        return host_runs;
    };

    // The far end of one connection; it speaks in bytes.
    struct FarEnd {
        Loop& loop;
        Stream stream;
        std::shared_ptr<bool> served = std::make_shared<bool>(false);  // to its end

        void send(ByteView bytes) { asio::write(stream, asio::buffer(bytes.data(), bytes.size())); }
        void send(const ClientCommand& command) { send(pack_frame(command).value()); }
        // The body of the next frame; nothing when the service has hung up.
        std::optional<Bytes> read() {
            std::optional<std::optional<Bytes>> body;
            spawn(loop, "read", [](Stream& from, auto& to) -> Task<> {
                Bytes body;
                if (co_await read_frame(from, body))
                    to = body;
                else
                    to = std::optional<Bytes>();
            }(stream, body));
            EXPECT_TRUE(test::run_until(loop, [&] { return body.has_value(); }));
            return *body;
        }
        template <class Event>
        Event event() {
            return std::get<Event>(proto::unpack<ServiceEvent>(read().value()).value());
        }
        bool ended() {
            return test::run_until(loop, [&] { return *served; });
        }
    };
    FarEnd connect(std::optional<Role> role) {
        asio::local::stream_protocol::socket near(loop), far(loop);
        asio::local::connect_pair(near, far);
        FarEnd far_end{loop, std::move(near)};
        Caller caller{.role = role, .identity = {}, .user = user};
        if (role) caller.identity.emplace();
        spawn(loop, "serve", [](Stream stream, Caller caller, LinkTest& test, std::shared_ptr<bool> served) -> Task<> {
            co_await serve_program(stream, std::move(caller), gate, test.host);
            *served = true;
        }(std::move(far), std::move(caller), *this, far_end.served));
        return far_end;
    }
    FarEnd open_window(Role role) {
        FarEnd far_end = connect(role);
        far_end.send(command::Hello{gate, false});
        const std::size_t before = commands.size();
        EXPECT_TRUE(test::run_until(loop, [&] { return commands.size() > before; }));
        return far_end;
    }
    // What has reached the host since the last call, once everything that was sent has been handled.
    std::vector<HostCmd> handled(FarEnd& far_end) {
        commands.clear();
        far_end.send(command::UpdateCheck{});  // anybody may
        EXPECT_TRUE(test::run_until(loop, [&] {
            return !commands.empty() && std::holds_alternative<command::UpdateCheck>(*commands.back().command);
        }));
        commands.pop_back();
        return std::exchange(commands, {});
    }
};

TEST_F(LinkTest, FirstFramesAreAnsweredByPassAndRole) {
    const std::string nobody = "-";  // the connection ends without an answer
    struct Case {
        ClientCommand first;
        std::optional<Role> role;
        std::string answer;
    };
    const GatePass wrong{7, 7, 6};
    const auto admin = Role::Admin, client = Role::Client;
    const Case cases[] = {
        {command::Hello{wrong, true}, admin, "05"},
        {command::GateProbe{gate, false}, client, "01"},
        {command::GateProbe{wrong, true}, admin, "00"},
        {command::TakenForAdmin{gate, false}, admin, "01"},
        {command::TakenForAdmin{gate, true}, client, "00"},
        {command::TakenForAdmin{gate, true}, {}, "01"},
        {command::TakenForAdmin4{gate, false}, {}, "00"},
        {command::SeenAsAdmin{gate, true}, {}, "00"},
        {command::SeenAsAdmin{gate, false}, admin, "01"},
        {command::SeenAsAdmin{wrong, false}, admin, "00"},
        {command::HelloBookMetadata{gate, true}, client, "02"},
        {command::HelloPresence{wrong, true}, {}, "02"},
        {command::HelloUpdateRetry{wrong, true, "v1"}, admin, "00 02 76 31 00"},
        {command::Ping{}, admin, nobody},
        {command::HelloUpdateRetry{wrong, true, std::string(1 << 16, 'v')}, admin, nobody},
    };
    for (const Case& c : cases) {
        FarEnd far_end = connect(c.role);
        far_end.send(c.first);
        const auto answer = far_end.read();
        EXPECT_EQ(answer ? to_hex(*answer) : nobody, c.answer == nobody ? nobody : to_hex(test::from_hex(c.answer)))
            << c.first.index();
        EXPECT_TRUE(far_end.ended());
    }
    EXPECT_THAT(commands, IsEmpty());
}

TEST_F(LinkTest, TheHostAnswersQuestionsInTime) {
    auto ask = [&](ClientCommand question, std::optional<Role> role) {
        FarEnd far_end = connect(role);
        far_end.send(question);
        const std::size_t before = commands.size();
        EXPECT_TRUE(test::run_until(loop, [&] { return commands.size() > before; }));
        return far_end;
    };
    FarEnd retry = ask(command::HelloUpdateRetry{gate, false, "v2"}, Role::Admin);
    EXPECT_EQ(commands[0].role, Role::Admin);
    commands[0].answer(update_retry::Reply{2, "v2", true});
    EXPECT_EQ(retry.read(), test::from_hex("02 02 76 32 01"));

    FarEnd presence = ask(command::HelloPresence{gate, true}, {});
    commands[1].answer(book_metadata::PresenceReply(std::vector<proto::PresenceRow>{{"12", true}}));
    EXPECT_EQ(presence.read(), test::from_hex("00 01 02 31 32 01"));

    FarEnd book = ask(command::HelloBookMetadata{gate, false}, Role::Admin);
    advance_clock(5s);
    wake_timers(loop);
    EXPECT_EQ(book.read(), std::nullopt);
}

TEST_F(LinkTest, AProgramThatDoesNotSayWhoItIsIsLetGo) {
    FarEnd silent = connect(Role::Client);
    loop.poll();
    advance_clock(10s);
    wake_timers(loop);
    EXPECT_TRUE(silent.ended());
}

TEST_F(LinkTest, EachRoleMayAskForItsOwnThings) {
    const std::string program = "Это окно только принимает подключения",
                      specialist = "Команда доступна только окну специалиста", silence = "";
    struct Case {
        ClientCommand command;
        bool client, admin;        // reaches the host
        std::string refusal = {};  // what the one who may not is told
    };
    const Case cases[] = {
        {command::SetLanOnly{true}, true, true},
        {command::Hangup{"s"}, true, true},
        {command::OrgLogin{"a", SecretText("b")}, false, true, program},
        {command::Connect{"123456789"}, false, true, program},
        {command::Input{proto::input::SecureAttention{}}, false, true, program},
        {command::GroupRemove{"g"}, false, true, program},
        {command::TunnelOpen{1, "h", 2}, false, true, specialist},
        {command::PeerPing{1}, false, true, specialist},
        {command::ChatSendTo{"s", "t"}, false, true, silence},
        {command::ConnectAttempt{1, "1"}, false, true, silence},
        {command::TerminalConsent{"s", {}, true}, true, false, silence},
        {command::ConsentMask{"r", true, 1}, true, false, silence},
        {command::Hello{gate, false}, false, false, silence},
    };
    for (const auto role : {Role::Client, Role::Admin}) {
        FarEnd far_end = open_window(role);
        EXPECT_TRUE(std::holds_alternative<command::Hello>(*commands.back().command));
        for (const Case& c : cases) {
            const bool may = role == Role::Admin ? c.admin : c.client;
            far_end.send(c.command);
            const auto asked = handled(far_end);
            ASSERT_EQ(asked.size(), may) << c.command.index();
            if (may) EXPECT_EQ(asked[0].command->index(), c.command.index());
            if (!may && !c.refusal.empty()) EXPECT_EQ(far_end.event<event::Notice>().text, c.refusal);
        }
        // Nothing else was said.
        if (role == Role::Admin) {
            far_end.send(command::Ping());
            far_end.event<event::Pong>();
            far_end.send(command::WatchConsents());
            far_end.send(command::ConsentReply{"r", true});
            EXPECT_EQ(handled(far_end).size(), 2);
        }
    }
}

TEST_F(LinkTest, OnlyWhoeverIsAtTheScreenDecidesForThisPc) {
    const std::uint32_t anna = 47111, boris = 47112;
    const ClientCommand decisions[] = {command::SetAccessPassword{SecretText("open sesame")},
                                       command::AccessReset{},
                                       command::ConsentReply{"r", true},
                                       command::TerminalConsent{"s", {}, true},
                                       command::Hangup{"s"},
                                       command::ChatSend{"Добрый день"}};
    test::sit_down(anna);
    for (const auto who : {anna, boris, platform::own_user()}) {
        user = who;
        FarEnd far_end = open_window(Role::Client);
        for (const auto& decision : decisions) {
            far_end.send(decision);
            const bool decides = !handled(far_end).empty();
            EXPECT_EQ(decides, who != boris) << decision.index();
            if (decides) continue;
            EXPECT_THAT(far_end.event<event::Notice>().text, testing::HasSubstr("за экраном"));
            EXPECT_EQ(far_end.event<event::Outcome>().command, decision.index());
        }
    }
}

TEST_F(LinkTest, CommandsCarryWhatTheyAreAbout) {
    FarEnd far_end = open_window(Role::Admin);
    const auto program = commands.back().program;
    far_end.send(command::SelectScope{"s1"});
    far_end.send(command::Lock());
    far_end.send(command::SelectScope{""});
    far_end.send(command::Lock());
    auto asked = handled(far_end);
    ASSERT_EQ(asked.size(), 4);
    EXPECT_EQ(asked[0].scope, std::nullopt);
    EXPECT_EQ(asked[1].scope, "s1");
    EXPECT_EQ(asked[2].scope, std::nullopt);
    EXPECT_EQ(asked[3].scope, std::nullopt);
    EXPECT_EQ(asked[3].program, program);

    for (const std::uint64_t number : {7, 5, 8}) far_end.send(command::ConnectAttempt{number, "1"});
    far_end.send(command::CancelAttempt{7});
    far_end.send(command::CancelAttempt{8});
    asked = handled(far_end);
    ASSERT_EQ(asked.size(), 3);
    EXPECT_EQ(asked[0].attempt->number, 7);
    EXPECT_TRUE(asked[0].attempt->cancelled);
    EXPECT_EQ(asked[2].attempt, asked[1].attempt);
    EXPECT_TRUE(asked[1].attempt->cancelled);
    EXPECT_EQ(far_end.event<event::AttemptState>().attempt, 7);
}

TEST_F(LinkTest, AProgramThatBreaksTheRulesLosesOnlyItsOwnConnection) {
    FarEnd other = open_window(Role::Client);
    const char* broken[] = {
        "00000000",        // no message
        "01000000 68",     // no such command
        "02000000 14 02",  // no such truth
        "01000001",        // one byte too many
        "05000000 01",     // ends in the middle
        "0500",
    };
    for (const char* bytes : broken) {
        FarEnd far_end = open_window(Role::Admin);
        far_end.send(test::from_hex(bytes));
        far_end.stream.shutdown(Stream::shutdown_send);
        EXPECT_TRUE(far_end.ended()) << bytes;
        EXPECT_TRUE(commands.back().program->outbox->closed());
    }

    // One that doesn't read is cut off when too much waits for it.
    FarEnd deaf = open_window(Role::Admin);
    Programs programs{commands.back().program};
    for (int i = 0; i < 100'000 && !programs.empty(); ++i) fanout(programs, event::StatusLine{std::string(1000, 'x')});
    EXPECT_THAT(programs, IsEmpty());
    EXPECT_TRUE(deaf.ended());

    other.send(command::SetLanOnly{true});
    EXPECT_EQ(handled(other).size(), 1);
    host_runs = false;
    other.send(command::SetLanOnly{true});
    EXPECT_TRUE(other.ended());
}

TEST_F(LinkTest, PicturesComeInBandUntilTheRingIsAttached) {
    FarEnd far_end = open_window(Role::Admin);
    const auto program = commands.back().program;
    auto show = [&](std::size_t size) {
        program->outbox->show(event::Frame{{std::uint32_t(size), 1, std::make_shared<const Bytes>(size, 9)}});
    };
    // The same bytes as any other event.
    show(300);
    EXPECT_EQ(far_end.read(), proto::pack(ServiceEvent(event::Frame{{300, 1, std::make_shared<const Bytes>(300, 9)}})));

    far_end.send(command::FrameRingOpen{true});
    const auto announced = far_end.event<event::FrameRing>();
    show(300);
    far_end.event<event::Frame>();
    auto reader = ring::Reader::open(announced.name, announced.slot_count, announced.slot_size);
    ASSERT_TRUE(reader);
    far_end.send(command::FrameRingAttached{true});
    handled(far_end);
    show(8 << 20);
    const auto place = far_end.event<event::FrameInRing>();
    EXPECT_EQ(std::get<event::Frame>(reader->read({place.slot, place.sequence}).value()).picture.width, 8 << 20);
    // Containers have 64 MB.
    if (std::filesystem::space("/dev/shm").available > std::size_t(ring::slot_count) * ring::slot_size) {
        show(ring::slot_size);
        far_end.event<event::FrameInRing>();
    }

    far_end.send(command::FrameRingOpen{false});
    handled(far_end);
    show(300);
    far_end.event<event::Frame>();
    // What fits into no message is made smaller.
    const auto screen = std::make_shared<const Bytes>(3840 * 2160 * 4, 9);
    program->outbox->show(event::Frame{{3840, 2160, screen}});
    EXPECT_EQ(far_end.event<event::Frame>().picture.width, 2730);
}

}  // namespace
