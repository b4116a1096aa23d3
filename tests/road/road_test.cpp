// A specialist supports a person's PC: over each road, driven only by what programs, displays and files show.
#include "road/work.h"

using namespace testing;
using namespace qz;
using test::soon;

namespace {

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
};

TEST_P(Support, FromTheCallToTheEnd) {
    // Some servers have the key agreed only after the answer.
    if (GetParam() == test::Road::relay) pcs.servers().tell("late-keys");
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
    ASSERT_NO_FATAL_FAILURE(sees_points_and_types(admin, pcs));
    copies_text(pcs.specialist, pcs);
    sends_file(admin, pcs.specialist,
               [&](const std::string& name) { return test::read_text(pcs.pc.folder / "state/incoming" / name); });
    runs_command(admin, session, [&](const std::string& request) {
        ASSERT_TRUE(person.wait<event::TerminalAsk>());
        // Only a program that the service knows by its file may say yes.
        pcs.pc.run_window(Role::Client, fmt::format("TerminalConsent {} {} true", session, request));
    });
    hang_up(session);

    if (GetParam() != test::Road::lan) pcs.set_password(password);
    admin.wait_picture(0s);  // the last one of before
    const auto open = pcs.dial();
    EXPECT_TRUE(same_code(open));
    admin.send(command::Access{open.session, SecretText("open barley")});
    EXPECT_TRUE(told(admin, "Неверный пароль доступа"));
    EXPECT_FALSE(admin.wait_picture(300ms));
    const auto here = pcs.specialist.clipboard(), there = pcs.clipboard();
    std::this_thread::sleep_for(1s);  // what lay there when he came stays with him
    EXPECT_TRUE(soon([&] {
        return here->write({.text = "meanwhile"}, here->change(), [] { return true; }) ==
               platform::Clipboard::Write::done;
    }));
    admin.send(command::Access{open.session, SecretText(password)});
    EXPECT_TRUE(soon([&] { return there->change() && there->text(1 << 20) == "meanwhile"; }));
    pcs.show(0x20c040);
    EXPECT_TRUE(pcs.sees(0x20c040));
    hang_up(open.session);
}

INSTANTIATE_TEST_SUITE_P(Roads, Support, test::all_roads, test::name_of);

}  // namespace
