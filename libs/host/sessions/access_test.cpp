#include "host/sessions/access.h"

#include "host/commands/hand_out.h"
#include "host/sessions/control.h"
#include "host/sessions/opened.h"
#include "support/session.h"

namespace qz::host {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Not;

struct AccessTest : test::TwoPcs<> {
    AccessTest() {
        pc.host.access_hash = *hash_access_password("верный");
        test::write_text(pc.folder / "access_profile", "3");
    }
    // Sends a password as the specialist does, and waits for the verdict.
    bool is_refused(Seat& viewer, const std::string& password) {
        queue_bound_access(viewer, SecretText(password));
        flush_access_early(specialist.host, viewer);
        EXPECT_TRUE(viewer.visit.sent && !viewer.visit.password);
        return until_told(*specialist.admin, "Неверный пароль доступа");
    }
};

TEST_F(AccessTest, TheSecondFactorIsAskedForAfterTheRightPasswordOnly) {
    pc.host.factor_hash = *hash_access_password("1234");
    auto [viewer, host] = test::connect(specialist, pc, true);
    const auto send_code = [&](std::string code) {
        viewer.path.send_control(proto::control::AccessCode{SecretText(std::move(code))});
    };
    send_code("1234");
    EXPECT_TRUE(is_refused(viewer, "неверный"));

    const auto send_password = [&] {
        queue_bound_access(viewer, SecretText("верный"));
        flush_access_early(specialist.host, viewer);
        EXPECT_TRUE(until_told(*specialist.admin, "Нужен код доступа"));
    };
    send_password();
    send_password();  // as if the question had got lost
    EXPECT_FALSE(host.let_in());
    send_code("4321");
    EXPECT_TRUE(until_told(*specialist.admin, "Неверный код доступа"));
    send_code("1234");  // comes too late: the password is owed again
    settle(viewer);
    EXPECT_FALSE(host.let_in() || host.guest.judged);

    send_password();
    send_code("1234");
    EXPECT_TRUE(until([&] { return host.let_in(); }));
    EXPECT_EQ(host.guest.rights, 3);
    EXPECT_TRUE(host.controls());
    // Which pictures the specialist's end can take was told before the password.
    EXPECT_TRUE(host.video_out.takes_chroma444 && host.video_out.takes_window_frame && host.video_out.takes_tall);
}

// The specialist may have called several.
TEST_F(AccessTest, TheSpecialistLearnsWhichPcAsksForTheCode) {
    pc.host.factor_hash = *hash_access_password("1234");
    auto& viewer = test::connect(specialist, pc, true).viewer;
    viewer.path.send_control(proto::control::AccessPassword{SecretText("верный")});
    std::string session;
    const auto asked = [&] {
        for (const auto& told : test::sent_to(*specialist.admin))
            if (test::text_of(told) == "Нужен код доступа") session = std::get<event::Scoped>(told).scope;
        return !session.empty();
    };
    EXPECT_TRUE(until(asked));
    EXPECT_EQ(session, viewer.session);

    specialist.ask(specialist.admin, command::SelectScope{session});
    const auto shown = test::sent_to(*specialist.admin);
    ASSERT_FALSE(shown.empty());
    EXPECT_THAT(std::get<event::SeatStatus>(shown[0]).text, testing::EndsWith("\nНужен код доступа"));
}

TEST_F(AccessTest, ADeviceThatGuessesIsShutOut) {
    auto [viewer, host] = test::connect(specialist, pc, true);
    for (int i = 0; i < 4; ++i) {
        EXPECT_TRUE(is_refused(viewer, "неверный"));
        pass(3s);
    }
    EXPECT_FALSE(host.over);
    queue_bound_access(viewer, SecretText("неверный"));
    flush_access_early(specialist.host, viewer);
    EXPECT_TRUE(until([&] { return host.over; }));
    viewer.path.send_control(proto::control::AccessPassword{SecretText("верный")});
    EXPECT_TRUE(until([&] { return !pc.host.seats.incoming[0]; }));
}

TEST_F(AccessTest, ASilentServerHoldsUpNoVerdict) {
    auto [viewer, host] = test::connect(specialist, pc, true);
    pc.host.control([](Host&) { return pause_for(1h); });
    viewer.path.send_control(proto::control::AccessPassword{SecretText("верный")});
    EXPECT_TRUE(until([&] { return host.let_in(); }));
}

TEST_F(AccessTest, APasswordThatWasTakenBackMeanwhileCountsNoMore) {
    auto [viewer, host] = test::connect(specialist, pc, true);
    viewer.path.send_control(proto::control::AccessPassword{SecretText("верный")});
    EXPECT_TRUE(until([&] { return host.guest.judged; }));
    pc.host.access_hash = *hash_access_password("новый");
    EXPECT_TRUE(until_told(*specialist.admin, "Неверный пароль доступа"));

    // Nor where only the code was still owed.
    pc.host.factor_hash = *hash_access_password("1234");
    pass(3s);
    viewer.path.send_control(proto::control::AccessPassword{SecretText("новый")});
    EXPECT_TRUE(until_told(*specialist.admin, "Нужен код доступа"));
    pc.ask(pc.client, command::SetAccessPassword{SecretText("новейший")});
    EXPECT_TRUE(until_told(*specialist.admin, "Неверный пароль доступа"));
    viewer.path.send_control(proto::control::AccessCode{SecretText("1234")});
    settle(viewer);
    EXPECT_FALSE(host.let_in() || host.guest.judged);
}

TEST_F(AccessTest, AVerdictAfterAnotherWayInChangesNothing) {
    pc.host.factor_hash = *hash_access_password("1234");
    auto [viewer, host] = test::connect(specialist, pc, true);
    viewer.path.send_control(proto::control::AccessPassword{SecretText("верный")});
    EXPECT_TRUE(until([&] { return host.guest.judged; }));
    admit(pc.host, host, 1);
    EXPECT_TRUE(until([&] { return !host.guest.judged; }));
    EXPECT_TRUE(host.let_in());
    EXPECT_EQ(host.guest.rights, 1);
}

TEST_F(AccessTest, PasswordsAlsoComeThroughTheServer) {
    auto [viewer, host] = test::connect(specialist, pc, true);
    const auto relay = [&](const proto::ControlMessage& message) {
        on_relayed(pc.host, host, viewer.path.seal_for_server(proto::pack(message)));
    };
    relay(proto::control::HangUp{});  // nothing but access is taken from there
    EXPECT_FALSE(host.over);
    relay(proto::control::AccessPassword{SecretText("верный")});
    EXPECT_TRUE(until([&] { return host.let_in(); }));
}

TEST_F(AccessTest, NothingElseGoesThereBeforeThePasswordIsAccepted) {
    auto [viewer, host] = test::connect(specialist, pc, true);
    test::write_text(machine / "news", "content");
    const auto answers = [&] {
        forget();
        specialist.ask(specialist.admin, command::ChatSend{"Добрый день"});
        specialist.ask(specialist.admin, command::SendFile{machine / "news"});
        specialist.ask(specialist.admin, command::DiskList{"C:\\"});
        return test::texts_to(*specialist.admin);
    };
    const auto refused =
        testing::ElementsAre(testing::EndsWith("Строка не принята: на том ПК ещё не принят пароль доступа"),
                             "Нет сеанса, принимающего файл", "Нет сеанса");
    EXPECT_THAT(answers(), refused);
    EXPECT_TRUE(is_refused(viewer, "неверный"));
    EXPECT_THAT(answers(), refused);
    queue_bound_access(viewer, SecretText("верный"));
    flush_access_early(specialist.host, viewer);
    EXPECT_THAT(answers(), refused) << "it is on its way";
    ASSERT_TRUE(until([&] { return viewer.ready(); }));
    answers();
    EXPECT_TRUE(until([&] { return host.chat.history.size() == 1; }));
}

TEST_F(AccessTest, ThePcCannotAskWhoIsInsideForAPassword) {
    auto [viewer, host] = test::connect(specialist, pc);
    viewer.visit.stage = Visit::inside;
    host.path.send_control(proto::control::AccessRefused{false});
    host.path.send_control(proto::control::CodeNeeded{});
    settle(viewer);
    EXPECT_FALSE(viewer.outside());
    EXPECT_THAT(test::texts_to(*specialist.admin), Not(Contains(testing::HasSubstr("доступа"))));
}

TEST_F(AccessTest, AWakeAddressIsKeptOnceAMinuteAtMost) {
    auto [viewer, host] = test::connect(specialist, pc);
    viewer.lan.reset();
    viewer.outgoing_to = "123456789";
    const auto kept = [&] { return test::read_text(specialist.folder / "wake/123456789"); };
    for (std::uint8_t i = 1; i < 9; ++i) host.path.send_control(proto::control::WakeAddress{{i}});
    EXPECT_TRUE(until_told(*specialist.admin, "Адрес для пробуждения запомнен"));
    settle(viewer);
    EXPECT_THAT(test::texts_to(*specialist.admin), Not(Contains("Адрес для пробуждения запомнен")));
    const auto first = kept();
    pass(1min);
    host.path.send_control(proto::control::WakeAddress{{9}});
    EXPECT_TRUE(until([&] { return kept() != first; }));
}

TEST_F(AccessTest, AQuestionToThePersonStandsForAWhile) {
    auto& seat = *(pc.host.seats.incoming[0] = open_seat(pc.host, "s1"));
    seat.guest.stage = Guest::asks_person;
    seat.guest.asked_at = Clock::now();
    pass(74s);
    EXPECT_TRUE(pending_consent(seat));
    pass(1s);
    EXPECT_FALSE(pending_consent(seat));
}

}  // namespace
}  // namespace qz::host
