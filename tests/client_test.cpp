// The window program among everything that it lives with: its service, the desktop, and a specialist who calls.
#include <gtest/gtest.h>

#include <boost/asio/local/stream_protocol.hpp>

#include "channel/sentences.h"
#include "support/client.h"
#include "support/desktop_bus.h"
#include "support/road.h"

using namespace qz;
using test::Client;

namespace {

// Where the line stands by which the person can end a session.
std::optional<int> banner_top(const std::string& display) {
    const test::ScratchVariable there("DISPLAY", display);
    const platform::x11::Connection link;
    const auto tree = platform::x11::answer(link, xcb_query_tree_reply, xcb_query_tree(link, link.root()));
    for (const auto window : std::span(xcb_query_tree_children(tree.get()), std::size_t(tree->children_len)))
        if (link.text(window, "WM_NAME") == "Q-Zandrel Session Overlay")
            return platform::x11::answer(link, xcb_get_geometry_reply, xcb_get_geometry(link, window))->y;
    return std::nullopt;
}
bool has_banner(const std::string& display) { return banner_top(display).has_value(); }

struct ClientTest : testing::Test {
    int count = 0;
    QCoreApplication application{count, nullptr};
    test::DesktopBus desktop;

    bool soon(const auto& condition) { return desktop.soon(condition); }
};

TEST_F(ClientTest, RunsOnceAndShowsItselfWhenStartedAgain) {
    test::Service service;
    Client client(service, {"--tray"}, {desktop.environment()});
    ASSERT_TRUE(soon([&] { return desktop.has_icon() && client.state()["online"] == true; }));
    EXPECT_EQ(client.state()["visible"], false);
    EXPECT_EQ(client.start_again({"--tray"}), 0);
    EXPECT_EQ(client.state()["visible"], false);
    EXPECT_EQ(client.start_again(), 0);
    EXPECT_TRUE(soon([&] { return client.state()["visible"] == true; }));
    client.press("win-close");
    EXPECT_TRUE(soon([&] { return client.state()["visible"] == false; }));
    EXPECT_EQ(client.start_again(), 0);
    EXPECT_TRUE(soon([&] { return client.state()["visible"] == true; }));
    desktop.has_panel = false;
    client.press("settings");
    client.press("win-close");
    EXPECT_TRUE(soon([&] { return client.state()["screen"] == "main"; })) << "it asks for the master password again";
    for (int answer = 0; answer < 5; ++answer)
        EXPECT_TRUE(soon([&] { return client.state()["visible"] == true; })) << "nothing else leads back to it";
    desktop.choose(desktop.menu()[QStringLiteral("Закрыть окно (служба остаётся)")]);
    EXPECT_TRUE(soon([&] { return client.program().ended(); }));
    EXPECT_EQ(client.program().exit_code(), 0);
    EXPECT_EQ(test::read_text(service.folder / "state/client_geom.cfg").substr(0, 4), "0 0 ");
}

TEST_F(ClientTest, ComesBackFromAnUpdateAsItWasAndLeavesThePersonTheKeyboard) {
    test::Service service;
    const auto file = service.folder / "state/client_geom.cfg";
    const test::ScratchVariable display("DISPLAY", service.display());
    test::Visitor editor;
    const auto window = editor.window(600, 0, 50, 50, 0);
    xcb_set_input_focus(editor, XCB_INPUT_FOCUS_PARENT, window, XCB_CURRENT_TIME);
    editor.settle();
    enum { closed, behind, in_front, minimized, damaged };
    const struct {
        int was, is;
        bool visible;
    } cases[]{{closed, closed, false},
              {behind, behind, true},
              {in_front, behind, true},  // the person works in the editor now
              {minimized, minimized, true},
              {damaged, behind, true}};
    for (const auto& [was, is, visible] : cases) {
        SCOPED_TRACE(was);
        test::write_text(file, fmt::format("0 0 480 724 {}", was));
        Client client(service, {}, {"DBUS_SESSION_BUS_ADDRESS=disabled:", "QZ_COMES_BACK=1"});
        ASSERT_TRUE(soon([&] { return client.state()["online"] == true; }));
        EXPECT_EQ(client.start_again(), 0) << "the person was quicker";
        EXPECT_EQ(client.state()["visible"], visible);
        EXPECT_EQ(platform::x11::answer(editor, xcb_get_input_focus_reply, xcb_get_input_focus(editor))->focus, window);
        kill(pid_t(client.program().id()), SIGTERM);  // as installers do
        ASSERT_TRUE(soon([&] { return client.program().ended(); }));
        EXPECT_TRUE(test::read_text(file).ends_with(fmt::format(" {}", is))) << test::read_text(file);
    }
}

TEST_F(ClientTest, IsNotNotedByADesktopThatStartsProgramsAgainAtSignIn) {
    test::Service service;
    Loop loop;
    const auto path = (service.folder / "session").native();
    asio::local::stream_protocol::acceptor manager(loop, path);
    Client client(service, {"--tray"}, {desktop.environment(), "SESSION_MANAGER=local/:" + path});
    ASSERT_TRUE(soon([&] { return desktop.has_icon() && client.state()["online"] == true; }));
    manager.non_blocking(true);
    boost::system::error_code error;
    manager.accept(error);
    EXPECT_EQ(error, asio::error::would_block);
}

TEST_F(ClientTest, RunsOnWhileTheDesktopIsSilent) {
    test::Service service;
    const test::ScratchVariable display("DISPLAY", service.display());
    test::Visitor panel;  // knows nothing of the message bus
    constexpr std::string_view tray = "_NET_SYSTEM_TRAY_S0";
    const auto atom =
        platform::x11::answer(panel, xcb_intern_atom_reply, xcb_intern_atom(panel, 0, tray.size(), tray.data()));
    xcb_set_selection_owner(panel, panel.window(0, 0, 1, 1, 0), atom->atom, XCB_CURRENT_TIME);
    panel.settle();
    Client client(service, {}, {desktop.environment()});
    for (const auto end = std::chrono::steady_clock::now() + 2s; std::chrono::steady_clock::now() < end;) {
        const auto asked = std::chrono::steady_clock::now();
        client.state();
        ASSERT_LT(std::chrono::steady_clock::now() - asked, 10s);
    }
}

TEST_F(ClientTest, ComesUpBesideAMessageBusThatHangs) {
    test::Service service;
    Loop loop;
    const auto bus = (service.folder / "bus").native();
    const asio::local::stream_protocol::acceptor silent(loop, bus);
    Client client(service, {}, {"DBUS_SESSION_BUS_ADDRESS=unix:path=" + bus});
    EXPECT_EQ(client.state()["visible"], true);
}

TEST_F(ClientTest, AnnouncesEachRequestAndLetsNobodyInByANotification) {
    test::TwoServices pcs(test::Road::relay);
    Client client(pcs.pc, {"--tray"}, {desktop.environment()});
    ASSERT_TRUE(soon([&] { return desktop.has_icon() && client.state()["online"] == true; }));

    const auto hide = [&] {
        client.press("win-close");
        EXPECT_TRUE(soon([&] { return client.state()["visible"] == false; }));
    };
    const auto is_announced = [&] {
        pcs.admin->send(command::Connect{pcs.address()});
        return soon([&] { return !desktop.notifications.empty(); }) && client.state()["pending"] == 1;
    };
    const auto look_and = [&](const auto& put_away) {
        client.command("move 100 100");
        EXPECT_TRUE(soon([&] { return desktop.notifications.empty(); })) << "it may lie on the question";
        put_away();
        EXPECT_TRUE(soon([&] { return !desktop.notifications.empty(); })) << "somebody still waits";
    };
    ASSERT_TRUE(is_announced());
    EXPECT_EQ(client.state()["visible"], true);
    look_and([&] { client.press("win-minimize"); });
    desktop.press("open");
    EXPECT_TRUE(soon([&] { return client.state()["visible"] == true; }));
    EXPECT_EQ(client.state()["pending"], 1);
    for (const char* key : {"Enter", "Tab", "Enter"}) client.command(std::string("key ") + key);
    EXPECT_EQ(client.state()["pending"], 1);
    client.press("deny");
    EXPECT_TRUE(soon([&] { return client.state()["pending"] == 0; }));

    hide();
    ASSERT_TRUE(is_announced());  // the same specialist again
    look_and(hide);
    desktop.press("deny");
    EXPECT_TRUE(soon([&] { return client.state()["pending"] == 0; }));
    EXPECT_EQ(client.state()["visible"], false);

    pcs.admin->send(command::Connect{pcs.address()});
    const QString allow = QStringLiteral("Разрешить подключение");
    ASSERT_TRUE(soon([&] { return desktop.menu().contains(allow); }));
    desktop.choose(desktop.menu()[allow]);
    EXPECT_EQ(client.state()["pending"], 1) << "it may have been meant for what stood there before";
    EXPECT_TRUE(soon([&] {
        desktop.choose(desktop.menu()[allow]);
        return client.state()["live"] == 1;
    }));
    const auto asked = std::chrono::steady_clock::now();
    (void)client.program().ask_to_end();
    EXPECT_TRUE(client.program().wait(20s));
    EXPECT_LT(std::chrono::steady_clock::now() - asked, 1s);
}

TEST_F(ClientTest, ComesUpForASpecialistWithoutTheKeyboardAndGoesWithHim) {
    test::TwoServices pcs(test::Road::relay);
    Client client(pcs.pc, {"--tray"}, {desktop.environment()});
    ASSERT_TRUE(soon([&] { return desktop.has_icon() && client.state()["online"] == true; }));
    const test::ScratchVariable display("DISPLAY", pcs.pc.display());
    test::Visitor editor;
    const auto window = editor.window(600, 0, 50, 50, 0);
    xcb_set_input_focus(editor, XCB_INPUT_FOCUS_PARENT, window, XCB_CURRENT_TIME);
    editor.settle();
    pcs.admin->send(command::Connect{pcs.address()});
    ASSERT_TRUE(soon([&] { return client.state()["visible"] == true; }));
    ASSERT_TRUE(client.find_and_press("deny"));
    EXPECT_TRUE(soon([&] { return client.state()["visible"] == false; }));
    EXPECT_EQ(platform::x11::answer(editor, xcb_get_input_focus_reply, xcb_get_input_focus(editor))->focus, window);
}

// Some servers have the key agreed, and so a code to compare, only once somebody is let in.
TEST_F(ClientTest, LetsPeopleInWhetherTheCodeComesBeforeTheAnswerOrAfterIt) {
    test::TwoServices pcs(test::Road::relay);
    Client client(pcs.pc, {}, {desktop.environment()});
    ASSERT_TRUE(soon([&] { return desktop.has_icon() && client.state()["online"] == true; }));
    for (const bool by_password : {false, true})
        for (const char* order : {"early-keys", "late-keys"}) {
            SCOPED_TRACE(fmt::format("{}, password {}", order, by_password));
            pcs.servers().tell(order);
            std::string session;
            if (by_password) {
                session = pcs.connect();
            } else {
                pcs.admin->send(command::Connect{pcs.address()});
                const auto dialled = pcs.admin->wait<event::SeatStatus>();
                ASSERT_TRUE(dialled && client.find_and_press("allow"));
                session = dialled->session;
                EXPECT_TRUE(soon([&] { return pcs.admin->wait_picture(0s); }));
            }
            ASSERT_TRUE(soon([&] { return client.state()["live"] == 1; }));
            pcs.admin->send(command::Hangup{session});
            ASSERT_TRUE(soon([&] { return client.state()["live"] == 0; }));
        }
}

TEST_F(ClientTest, AsksAndAnswersBesideAnOpenFileDialog) {
    test::TwoServices pcs(test::Road::relay);
    Client client(pcs.pc, {}, {desktop.environment()});
    ASSERT_TRUE(soon([&] { return desktop.has_icon() && client.state()["online"] == true; }));
    client.press("settings");
    client.press("config-import");
    ASSERT_TRUE(soon([&] { return client.state().value("modal", false); }));
    pcs.admin->send(command::Connect{pcs.address()});
    ASSERT_TRUE(soon([&] { return client.offers("allow"); }));
    client.press("allow");
    EXPECT_TRUE(soon([&] { return client.state()["live"] == 1; }));
}

TEST_F(ClientTest, StartsAnotherServiceWhenItsOwnIsGone) {
    test::Service service;
    Client client(
        service, {"--tray"},
        {desktop.environment(), "QZ_CONTROL_ADDR=127.0.0.1:1", fmt::format("QZ_LAN_PORT={}", service.lan_port)});
    ASSERT_TRUE(soon([&] { return desktop.has_icon() && client.state()["online"] == true; }));
    service.kill();
    EXPECT_TRUE(soon([&] { return client.state()["online"] == false; }));
    EXPECT_TRUE(soon([&] { return client.state()["online"] == true; }));
    EXPECT_EQ(client.state()["status"], "Служба Q-Zandrel работает");
    for (const auto& process : platform::processes())
        if (process.parent == client.program().id() && process.name == "q-service")
            EXPECT_TRUE(platform::Process::hold(process.id)->kill());
}

TEST_F(ClientTest, WritesAndTakesSettingsWithoutAWindow) {
    test::Service service;
    Client client(service, {"--tray"}, {desktop.environment()});
    ASSERT_TRUE(soon([&] { return desktop.has_icon(); }));
    const auto file = service.folder / "settings.json";
    ASSERT_EQ(client.start_again({"--export-config=" + file.native()}), 0);
    const std::string usual = fmt::format(R"({{
  "format": "q-zandrel-client-config",
  "version": 2,
  "access_mode": "ask_always",
  "password_rights": {{
    "view": true,
    "input": true
  }},
  "file_direction": "both",
  "clipboard": "text_and_files",
  "files_receive": true,
  "file_limit_mb": 2048,
  "idle_minutes": 15,
  "lan_only": false,
  "lan_discovery": true,
  "lan_direct": true,
  "lan_port": {},
  "tunnel": "off",
  "allowed": [],
  "lan_allow": [],
  "lock_on_end": false,
  "autorun": true
}}
)",
                                          service.lan_port);
    EXPECT_EQ(test::read_text(file), usual);

    auto changed = usual;
    for (const auto& [from, to] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"ask_always", "password_only"},
             {"\"input\": true", "\"input\": false"},
             {"both", "to_pc"},
             {"text_and_files", "text"},
             {"\"files_receive\": true", "\"files_receive\": false"},
             {"2048", "50"},
             {"15", "0"},
             {"\"lan_only\": false", "\"lan_only\": true"},
             {"\"off\"", "\"this_pc_and_network\""},
             {"\"allowed\": []", "\"allowed\": [\n    \"123456789\"\n  ]"},
             {"\"lan_allow\": []", "\"lan_allow\": [\n    \"192.168.0.0/16\"\n  ]"},
             {"\"autorun\": true", "\"autorun\": false"}})
        changed.replace(changed.find(from), from.size(), to);
    test::write_text(file, changed);
    EXPECT_EQ(client.start_again({"--import-config=" + file.native()}), 0);
    EXPECT_EQ(client.start_again({"--export-config=" + file.native()}), 0);
    EXPECT_EQ(test::read_text(file), changed);

    test::write_text(file, "{}");
    EXPECT_EQ(client.start_again({"--import-config=" + file.native()}), 2);
    EXPECT_EQ(client.start_again({"--export-config=" + (service.folder / "none" / "x").native()}), 2);
}

TEST_F(ClientTest, LeadsThePersonFromTheQuestionToTheEndOfTheSession) {
    test::TwoServices pcs(test::Road::relay);
    const auto file = pcs.pc.folder / "снимок.txt";
    test::write_text(file, "что на экране");
    Client client(pcs.pc, {}, {desktop.environment(), "QZ_UI_FILE=" + file.native()});
    const auto specialist_gets = [&](const auto& accepts) {
        return soon([&] {  // the desktop must answer meanwhile
            return pcs.admin->wait(
                [&](const ServiceEvent& event) {
                    const auto* scoped = std::get_if<event::Scoped>(&event);
                    return accepts(scoped ? *scoped->event : event);
                },
                0s);
        });
    };
    ASSERT_TRUE(soon([&] { return desktop.has_icon() && client.state()["online"] == true; }));

    pcs.admin->send(command::Connect{pcs.address()});
    ASSERT_TRUE(soon([&] { return client.offers("allow"); }));
    EXPECT_FALSE(pcs.admin->wait_picture(300ms));
    client.press("allow");
    EXPECT_TRUE(soon([&] { return pcs.admin->wait_picture(0s); }));
    ASSERT_TRUE(soon([&] { return client.state()["live"] == 1; }));

    pcs.admin->send(command::ChatSend{"Здравствуйте"});
    EXPECT_TRUE(soon([&] { return client.state()["chat"] == "Здравствуйте"; }));
    EXPECT_TRUE(soon([&] { return client.state()["chat_unread"] == 0; }));
    client.command("focus chat");
    ASSERT_TRUE(soon([&] { return client.state()["last"] == "focus chat: ok"; }));
    for (const char* line : {"text Добрый день", "key Enter"}) client.command(line);
    EXPECT_TRUE(specialist_gets([](const ServiceEvent& event) {
        const auto* chat = std::get_if<event::Chat>(&event);
        return chat && !chat->own && chat->text == "Добрый день";
    })) << client.state();
    EXPECT_TRUE(soon([&] { return client.state()["fields"][0] == "chat="; }));
    client.press("file");
    EXPECT_TRUE(
        soon([&] { return test::read_text(pcs.specialist.folder / "state/incoming/снимок.txt") == "что на экране"; }));

    client.press("win-close");
    ASSERT_TRUE(soon([&] { return client.state()["visible"] == false; }));
    EXPECT_TRUE(soon([&] { return has_banner(pcs.pc.display()); }));
    EXPECT_TRUE(soon([&] {  // the first press may come before it is drawn
        for (const bool down : {true, false})
            pcs.admin->send(command::Input{proto::input::Button{1, down, 9000, 2000}});
        return test::soon([&] { return banner_top(pcs.pc.display()).value_or(0) > 400; }, 5s);
    })) << "it lay on something";
    for (const int unread : {1, 2}) {  // before the desktop has answered
        pcs.admin->send(command::ChatSend{fmt::format("Вы здесь? {}", unread)});
        ASSERT_TRUE(test::soon([&] { return client.state()["chat_unread"] == unread; }));
    }
    EXPECT_TRUE(soon([&] {
        return desktop.notifications.size() == 1 && desktop.notifications[0].text == QStringLiteral("Вы здесь? 2");
    }));
    desktop.choose(desktop.menu()[QStringLiteral("Закрыть окно (служба остаётся)")]);  // perhaps the specialist did
    EXPECT_EQ(client.state()["live"], 1);
    namespace terminal = proto::terminal;
    const auto live = pcs.person->wait<event::LiveSessions>([](const auto& live) { return !live.sessions.empty(); });
    pcs.admin->send(command::Terminal{live->sessions[0], terminal::Open{terminal::version, terminal::Id{7}}});
    ASSERT_TRUE(soon([&] { return client.offers("terminal-allow"); }));
    EXPECT_EQ(client.state()["visible"], true);
    EXPECT_TRUE(client.offers("end"));
    EXPECT_TRUE(soon([&] { return !has_banner(pcs.pc.display()); }));
    const auto allowed = [](const ServiceEvent& event) {
        const auto* output = std::get_if<event::TerminalOutput>(&event);
        return output && std::holds_alternative<terminal::Consent>(output->message);
    };
    const test::ScratchVariable display("DISPLAY", pcs.pc.display());
    test::Visitor screen;
    pcs.admin->send(command::Input{proto::input::Key{0x10, true}});
    pcs.admin->send(command::Input{proto::input::PointerMove{65535, 65535}});
    ASSERT_TRUE(soon([&] { return screen.pointer() == std::pair(799, 599); }));
    client.press("terminal-allow");  // who knows whose hand that was
    EXPECT_TRUE(soon([&] { return client.state()["toast"] == sentence::own_hand_only; }));
    EXPECT_FALSE(pcs.admin->wait(allowed, 0s));
    pcs.admin->send(command::Input{proto::input::Key{0x10, false}});
    EXPECT_TRUE(soon([&] {
        if (client.offers("terminal-allow")) client.press("terminal-allow");
        return pcs.admin->wait(allowed, 0s).has_value();
    }));

    client.press("end");
    EXPECT_TRUE(
        specialist_gets([](const ServiceEvent& event) { return std::holds_alternative<event::SessionClosed>(event); }));
    EXPECT_TRUE(soon([&] { return client.state()["live"] == 0; }));
    client.press("Настроить приём файлов");
    EXPECT_TRUE(soon([&] { return client.state()["tab"] == "files"; }));
}

}  // namespace
