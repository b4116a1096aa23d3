// A specialist supports a person's PC: over each road, driven only by what programs, displays and files show.
#include "road/people.h"

using namespace testing;
using namespace qz;
using test::soon;

namespace {

namespace input = proto::input;
namespace terminal = proto::terminal;

constexpr std::size_t any_size = 1 << 30;
constexpr auto password = "open sesame";

struct Support : TestWithParam<test::Road> {
    test::People pcs{GetParam()};
    test::Window &person = *pcs.person, &admin = *pcs.admin;

    // The person is asked, and says yes.
    std::string let_in_by_person() {
        admin.send(command::Connect{pcs.address()});
        const auto request = person.wait<event::ConsentRequest>();
        if (!request) return {};
        person.send(command::ConsentReply{request->session, true});
        return request->session;
    }
    // Both see the same check code, so nobody sits between them.
    bool same_code(const event::SeatStatus& open) {
        if (GetParam() == test::Road::lan)
            return told(person, "Код сверки " + open.text.substr(open.text.rfind(' ') + 1));
        const auto there = person.wait<event::CheckCode>();
        const auto here = admin.wait([&](const ServiceEvent& event) {
            const auto* scoped = std::get_if<event::Scoped>(&event);
            const auto* code = scoped ? std::get_if<event::CheckCode>(&*scoped->event) : nullptr;
            return there && code && code->code == there->code && code->verified;
        });
        return here.has_value();
    }
    void hang_up(const std::string& session) {
        admin.send(command::Hangup{session});
        EXPECT_TRUE(admin.wait<event::SessionClosed>([&](const auto& closed) { return closed.session == session; }));
        EXPECT_TRUE(person.wait<event::LiveSessions>([](const auto& live) { return live.sessions.empty(); }));
    }

    void sees_points_and_types() {
        pcs.show(0xd02020);
        ASSERT_TRUE(pcs.sees(0xd02020));
        pcs.show(0x2030d0);
        EXPECT_TRUE(pcs.sees(0x2030d0));
        admin.send(command::Input{input::Button{1, true, 65535 / 4, 65535 / 2}});
        admin.send(command::Input{input::Button{1, false, 65535 / 4, 65535 / 2}});
        const auto click = pcs.next_event<xcb_button_press_event_t>(XCB_BUTTON_PRESS);
        ASSERT_TRUE(click);
        EXPECT_NEAR(click->root_x, pcs.width / 4, 1);
        EXPECT_NEAR(click->root_y, pcs.height / 2, 1);
        admin.send(command::Input{input::Key{'A', true}});
        admin.send(command::Input{input::Key{'A', false}});
        EXPECT_TRUE(pcs.next_event<xcb_key_press_event_t>(XCB_KEY_PRESS));
        EXPECT_TRUE(pcs.next_event<xcb_key_release_event_t>(XCB_KEY_RELEASE));
    }
    void copies_text() {
        const auto here = pcs.specialist.clipboard(), there = pcs.pc.clipboard();
        const auto copy = [](platform::Clipboard& at, const std::string& text) {
            EXPECT_EQ(at.write({.text = text}, at.change(), [] { return true; }), platform::Clipboard::Write::done);
        };
        copy(*here, "от специалиста");
        EXPECT_TRUE(soon([&] { return there->text(any_size) == "от специалиста"; }));
        copy(*there, "от человека");
        EXPECT_TRUE(soon([&] { return here->text(any_size) == "от человека"; }));
    }
    void sends_file() {
        std::string content;
        while (content.size() < 3'000'000) content += fmt::format("строка {}\n", content.size());
        const auto file = pcs.specialist.folder / "отчёт.txt";
        test::write_text(file, content);
        admin.send(command::SendFile{file});
        const auto end = admin.wait([](const ServiceEvent& event) {
            const auto* scoped = std::get_if<event::Scoped>(&event);
            const auto* progress = scoped ? std::get_if<event::FileProgress>(&*scoped->event) : nullptr;
            return progress && progress->finished && progress->ok;
        });
        EXPECT_TRUE(end);
        EXPECT_TRUE(test::read_text(pcs.pc.folder / "state/incoming/отчёт.txt") == content);
    }
    void runs_command(const std::string& session) {
        const terminal::Id id{7};
        admin.send(command::Terminal{session, terminal::Open{terminal::version, id}});
        ASSERT_TRUE(person.wait<event::TerminalAsk>());
        // Only a program that the service knows by its file may say yes.
        pcs.pc.run_window(Role::Client, fmt::format("TerminalConsent {} {} true", session, to_hex(id)));
        const auto answer = [&]<class M>(std::type_identity<M>) {
            const auto event = admin.wait<event::TerminalOutput>(
                [](const auto& output) { return std::holds_alternative<M>(output.message); });
            return event ? std::optional(std::get<M>(event->message)) : std::nullopt;
        };
        ASSERT_TRUE(answer(std::type_identity<terminal::Consent>()));
        admin.send(command::Terminal{session, terminal::Run{id, 1, 0, "echo $((6 * 7)); exit 3", 10'000, 1000}});
        const auto output = answer(std::type_identity<terminal::Output>());
        ASSERT_TRUE(output);
        EXPECT_EQ(as_text(output->data), "42\n");
        const auto status = answer(std::type_identity<terminal::Status>());
        ASSERT_TRUE(status);
        EXPECT_EQ(status->exit_code, 3u);
    }
};

TEST_P(Support, FromTheCallToTheEnd) {
    std::string session;
    if (GetParam() == test::Road::lan) {
        admin.send(command::Connect{pcs.address()});
        EXPECT_TRUE(told(admin, "на том ПК не задан пароль доступа"));
        EXPECT_TRUE(told(person, "отклонён запрос: пароль доступа не задан"));
        pcs.set_password(password);
        session = pcs.dial().session;
        admin.send(command::Access{session, SecretText(password)});
    } else {
        session = let_in_by_person();
    }
    ASSERT_NO_FATAL_FAILURE(sees_points_and_types());
    copies_text();
    sends_file();
    runs_command(session);
    hang_up(session);

    if (GetParam() != test::Road::lan) pcs.set_password(password);
    admin.wait_picture(0s);  // the last one of before
    const auto open = pcs.dial();
    EXPECT_TRUE(same_code(open));
    admin.send(command::Access{open.session, SecretText("open barley")});
    EXPECT_TRUE(told(admin, "Неверный пароль доступа"));
    EXPECT_FALSE(admin.wait_picture(300ms));
    admin.send(command::Access{open.session, SecretText(password)});
    pcs.show(0x20c040);
    EXPECT_TRUE(pcs.sees(0x20c040));
    hang_up(open.session);
}

std::string name_of(const TestParamInfo<test::Road>& road) {
    constexpr const char* names[] = {"Lan", "Direct", "Relay"};
    return names[std::size_t(road.param)];
}
INSTANTIATE_TEST_SUITE_P(Roads, Support, Values(test::Road::lan, test::Road::direct, test::Road::relay), name_of);

}  // namespace
