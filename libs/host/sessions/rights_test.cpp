// What a peer may do on this PC, tried through a real session.
#include <gmock/gmock.h>

#include "channel/sentences.h"
#include "host/engine/pushes.h"
#include "host/sessions/access.h"
#include "host/sessions/feeds.h"
#include "host/sessions/session_lists.h"
#include "host/sessions/terminal_and_tunnels.h"
#include "proto/disk.h"
#include "support/session.h"

namespace qz::host {
namespace {

using namespace proto::control;
namespace policy = proto::policy;
using proto::Channel;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

using RightsTest = test::TwoPcs<>;

TEST_F(RightsTest, APeerDoesWhatItsRightsAllowAndNoMore) {
    constexpr std::uint32_t all =
        policy::view | policy::control | policy::files | policy::clipboard | policy::tunnels | policy::processes;
    pc.host.access_hash = "set";
    auto [viewer, host] = test::connect(specialist, pc);
    const auto control = [&](auto message) { return [&, message] { viewer.path.send_control(message); }; };
    const auto disk = [&](const std::optional<Bytes>& payload) {
        return [&, payload] { viewer.path.send_channel(Channel::disk, *payload); };
    };
    const auto told = [](Program& program, std::string text) {
        return [&program, text] { return testing::Value(test::texts_to(program), Contains(HasSubstr(text))); };
    };
    const auto keys = [this, last = std::uint64_t(0)]() mutable {
        return std::exchange(last, pc.host.counters.keys) != pc.host.counters.keys;
    };
    asio::ip::tcp::acceptor service(loop, {asio::ip::address_v4::loopback(), 0});
    service.non_blocking(true);
    const auto tunnel = [&] {
        asio::ip::tcp::acceptor door(loop, {asio::ip::address_v4::loopback(), 0});
        asio::ip::tcp::socket program(loop);
        program.connect(door.local_endpoint());
        EXPECT_TRUE(tunnels_of(specialist.host, viewer)
                        .open_local(door.accept(), "127.0.0.1", service.local_endpoint().port()));
    };
    const auto reached = [&] {
        boost::system::error_code error;
        asio::ip::tcp::socket connection(loop);
        service.accept(connection, error);
        return !error;
    };

    struct {
        std::string what;
        std::uint32_t without;  // rights that don't allow it
        std::function<void()> act;
        std::function<bool()> done;
        bool refused = false;  // `done` means that it was refused
    } cases[] = {
        {"watch", all & ~policy::view, [&] { refresh_live(pc.host); }, [&] { return pc.host.feed.live(); }},
        {"choose the picture of all", all & ~policy::view, control(QualityMode{2}),
         [&] { return host.quality.mode() == 2 && (host.quality.set_mode(0), true); }},
        {"type", all & ~policy::control,
         [&] {
             viewer.path.send_channel(Channel::input, proto::pack<proto::InputEvent>(proto::input::Key{'A', true}));
         },
         keys},
        {"lock the keyboard", all & ~policy::control, control(InputLock{true}),
         [&] { return std::exchange(host.input_locked, false); }},
        {"lock the screen", all & ~policy::control, control(LockScreen{}), told(*pc.client, "Команда не выполнена")},
        {"end a process", all & ~policy::processes, control(KillProcess{4}),
         told(*pc.client, "такой процесс не трогаем")},
        {"hear the PC", all | policy::no_sound, control(SoundWanted{true}),
         [&] { return std::exchange(host.sound_wanted, false); }},
        {"reach a port", all & ~policy::tunnels, tunnel, reached},
        {"list a folder", all | policy::no_files_out, disk(proto::disk_ask("/")),
         told(*pc.client, "с этого ПК запрещена"), true},
        {"send a file", all | policy::no_files_in, disk(proto::disk_aim("/", "a", 1)),
         told(*pc.client, "к этому ПК запрещена"), true},
        {"remove a file", all & ~policy::files, disk(proto::disk_remove("/a")),
         told(*pc.client, "к этому ПК запрещена"), true},
        {"fill the clipboard", all & ~policy::clipboard,
         [&] { viewer.path.send_channel(Channel::clipboard, as_bytes("QIMG")); },
         told(*pc.client, "Буфер обмена на этом ПК запрещён"), true},
    };
    for (auto& [what, without, act, done, refused] : cases) {
        SCOPED_TRACE(what);
        forget();
        pc.host.repeats = {};  // some are refused in the same words
        for (const bool expected : {!refused, refused}) {
            admit(pc.host, host, refused == expected ? without : all);
            act();
            if (expected)
                EXPECT_TRUE(until(done));
            else {
                settle(viewer);
                EXPECT_FALSE(done());
            }
        }
    }
}

TEST_F(RightsTest, WhatTheOwnerTakesAwayOrGivesHoldsAtOnce) {
    auto [viewer, host] = test::connect(specialist, pc);
    settle(viewer);
    const auto set = [&](auto command) {
        forget();
        pc.ask(pc.client, std::move(command));
        ASSERT_TRUE(until([&] { return !test::texts_to(*pc.client).empty(); }));
    };
    host.guest.allowed = [](const auto& settings) { return level_profile(0, settings); };
    set(command::SetTunnelPolicy{1});

    asio::ip::tcp::acceptor service(loop, {asio::ip::address_v4::loopback(), 0}),
        door(loop, {asio::ip::address_v4::loopback(), 0});
    asio::ip::tcp::socket program(loop), reached(loop);
    program.connect(door.local_endpoint());
    ASSERT_TRUE(
        tunnels_of(specialist.host, viewer).open_local(door.accept(), "127.0.0.1", service.local_endpoint().port()));
    bool connected = false, cut = false;
    service.async_accept(reached, [&](auto) {
        connected = true;
        reached.async_wait(reached.wait_read, [&](auto) { cut = true; });
    });
    ASSERT_TRUE(until([&] { return connected; }));
    EXPECT_FALSE(cut);
    set(command::SetTunnelPolicy{0});
    EXPECT_TRUE(until([&] { return cut; }));

    set(command::SetFilePolicy{policy::choice::only_in, policy::choice::no_clipboard});
    EXPECT_FALSE(host.files.may_send() || host.clipboard_ready());
    EXPECT_TRUE(host.controls() && host.watched());
    set(command::SetFilePolicy{policy::choice::both_ways, policy::choice::text_and_files});
    EXPECT_TRUE(host.files.may_send() && host.clipboard_ready());

    // The person let this one in: what is settled for passwords alone doesn't concern him.
    set(command::SetPasswordRights{policy::view});
    EXPECT_TRUE(host.controls());
    host.guest.allowed = access_profile;
    set(command::SetPasswordRights{policy::view});
    EXPECT_FALSE(host.controls());
    EXPECT_TRUE(host.watched());

    const auto& told = viewer.chat.history;
    viewer.path.send_surely(Channel::input, proto::pack<proto::InputEvent>(proto::input::Key{'A', true}));
    EXPECT_TRUE(until([&] { return !told.empty() && told.back().text.contains("не действуют"); }));
    set(command::SetPasswordRights{policy::view | policy::control});
    EXPECT_TRUE(host.controls());
    EXPECT_TRUE(until([&] { return told.back().text.contains("снова действуют"); }));
}

TEST_F(RightsTest, APeerThatWasNotLetInIsHeardAboutNothingButAccess) {
    pc.host.access_hash = "set";
    auto [viewer, host] = test::connect(specialist, pc, true);
    forget();
    viewer.path.send_control(PickScreen{0});
    viewer.path.send_control(SoundWanted{true});
    viewer.path.send_control(InputLock{true});
    viewer.path.send_control(KillProcess{4});
    viewer.path.send_control(DiagnosticsAsk{});
    viewer.path.send_control(Terminal{proto::terminal::Open{proto::terminal::version, {}}});
    viewer.path.send_control(LinkedKey{});
    viewer.path.send_channel(Channel::input, proto::pack<proto::InputEvent>(proto::input::Key{'A', true}));
    for (const auto channel : {Channel::video, Channel::cursor, Channel::clipboard, Channel::chat, Channel::disk,
                               Channel::legacy_files, Channel::sound, Channel::tunnel})
        viewer.path.send_channel(channel, as_bytes("\1\1\1\1"));
    settle(viewer);
    // However many such messages come, there is one text a second.
    EXPECT_THAT(test::texts_to(*pc.client), ElementsAre("Канал управления открыт"));
    EXPECT_EQ(pc.host.counters.keys, 0);
    EXPECT_FALSE(pc.host.feed.live() || host.sound_wanted || host.tunnels);
    EXPECT_THAT(test::texts_to(*specialist.admin), ElementsAre("Канал управления открыт"));
}

TEST_F(RightsTest, APeerThatAsksToBeLetInAgainCanDoNothingMeanwhile) {
    auto [viewer, host] = test::connect(specialist, pc, false, "s1");
    EXPECT_TRUE(host.controls());
    pc.host.control([session = host.session](Host& host) {
        return route_push(host, proto::wire::Incoming{session, "Анна\n987654321", "123456789", true, {}});
    });
    EXPECT_TRUE(until([&] { return host.guest.stage == Guest::asks_person; }));
    EXPECT_FALSE(host.controls() || host.watched());
    EXPECT_EQ(specialist_number(host.guest.question), "123456789");
}

TEST_F(RightsTest, ThePcThatIsWorkedOnCanDoNothingOnTheSpecialists) {
    auto [viewer, host] = test::connect(specialist, pc);
    settle(viewer);
    forget();
    host.path.send_control(InputLock{true});
    host.path.send_control(LockScreen{});
    host.path.send_control(PinMonitor{0});
    host.path.send_control(DiagnosticsAsk{});
    host.path.send_channel(Channel::input, proto::pack<proto::InputEvent>(proto::input::Key{'A', true}));
    host.path.send_channel(Channel::disk, *proto::disk_ask("/"));
    host.path.send_control(Monitors{{{0, 1, 1, true}}});
    EXPECT_TRUE(until([&] { return viewer.video_in.monitors.size() == 1 && viewer.video_in.monitors[0].width == 1; }));
    EXPECT_THAT(test::texts_to(*specialist.client), IsEmpty());
    EXPECT_EQ(specialist.host.counters.input_dropped, 1);
    EXPECT_FALSE(viewer.video_out.feed.screen);
}

TEST_F(RightsTest, ASessionThatOnlyHandsOverFilesStaysOne) {
    auto [viewer, host] = test::connect(specialist, pc, true);
    viewer.path.send_control(DropOnly{});
    settle(viewer);
    admit(pc.host, host, 15);
    viewer.path.send_control(SoundWanted{true});
    viewer.path.send_control(DiagnosticsAsk{});
    settle(viewer);
    EXPECT_FALSE(host.collects_diagnostics) << "with the names of all programs";
    EXPECT_FALSE(host.watched() || host.controls() || host.sound_wanted || host.clipboard_ready());
    EXPECT_TRUE(host.ready());
    const auto shown = active_incoming_info(host)->rights;  // to the person
    EXPECT_EQ(actions::describe_flags(shown), "без звука, файлы только к ПК, без буфера обмена");
}

TEST_F(RightsTest, CommandsNeedThePersonsConsent) {
    namespace terminal = proto::terminal;
    auto [viewer, host] = test::connect(specialist, pc);
    const terminal::Id id{7};
    const auto first = [&]<class E>(Program& program, E event) {
        EXPECT_TRUE(until([&] {
            for (auto& sent : test::sent_to(program))
                if (auto* found = std::get_if<E>(&sent)) return event = std::move(*found), true;
            return false;
        }));
        return event;
    };
    viewer.path.send_control(Terminal{terminal::Open{terminal::version, id}});
    EXPECT_EQ(first(*pc.client, event::TerminalAsk{}).request, id);
    EXPECT_TRUE(std::holds_alternative<terminal::Opened>(first(*specialist.admin, event::TerminalOutput{}).message));

    viewer.path.send_control(Terminal{terminal::Open{terminal::version, {8}}});
    settle(viewer);
    EXPECT_THAT(test::sent_to(*pc.client), Not(Contains(testing::VariantWith<event::TerminalAsk>(testing::_))));

    viewer.path.send_control(Terminal{terminal::Run{id, 1, 0, "true", 1000, 1000}});
    const auto answer = first(*specialist.admin, event::TerminalOutput{}).message;
    ASSERT_TRUE(std::holds_alternative<terminal::Status>(answer));
    EXPECT_FALSE(std::get<terminal::Status>(answer).exit_code);
}

}  // namespace
}  // namespace qz::host
