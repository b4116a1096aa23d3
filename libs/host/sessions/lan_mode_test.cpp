// PCs of one network dial one of them, whose owner has set a password.
#include "host/sessions/lan_mode.h"

#include "diag/log.h"
#include "lan/exchange.h"
#include "support/session.h"

namespace qz::host {
namespace {

struct LanModeTest : test::TwoPcs<> {
    test::ScratchVariable port{"QZ_LAN_PORT", std::to_string(free_port())};
    const std::string address = "localhost:" + *platform::variable("QZ_LAN_PORT");

    LanModeTest() {
        pc.host.access_hash = *hash_access_password("верный");
        start_lan(pc.host);
    }
    std::uint16_t free_port() { return lan::any_port(loop.get_executor())->local_endpoint().port(); }

    // Whether the specialist there gets as far as to the password.
    bool dial(test::Workplace& from) {
        test::sent_to(*from.admin);
        from.ask(from.admin, command::Connect{address});
        std::string heard;
        EXPECT_TRUE(until([&] {
            for (const auto& text : test::texts_to(*from.admin)) heard = text;
            return !heard.empty();
        }));
        if (heard.starts_with("Введите пароль доступа")) return true;
        EXPECT_EQ(heard, "Сеанс закрыт: Вход ограничен из-за неверных или слишком частых попыток пароля");
        return false;
    }
    // Whether the PC lets him in with this password.
    bool enter(test::Workplace& from, const std::string& password) {
        const auto& viewer = *from.host.seats.outgoing.first();
        const auto* seat = pc.host.seats.by_session(viewer.session);
        test::sent_to(*from.admin);
        from.ask(from.admin, command::Access{viewer.session, SecretText(password)});
        EXPECT_TRUE(until([&] {
            return seat->access.admitted ||
                   testing::Value(test::texts_to(*from.admin), testing::Contains("Неверный пароль доступа"));
        }));
        return seat->access.admitted;
    }
};

TEST_F(LanModeTest, WhoGuessesThePasswordIsShutOutAndNobodyElse) {
    test::Workplace colleague{loop, pool, "333333333"};
    ASSERT_TRUE(dial(specialist));
    for (int i = 0; i < 5; ++i, pass(2s)) EXPECT_FALSE(enter(specialist, "неверный"));
    EXPECT_TRUE(until([&] { return !specialist.host.seats.outgoing.first(); }));
    EXPECT_FALSE(dial(specialist));

    ASSERT_TRUE(dial(colleague));
    EXPECT_TRUE(enter(colleague, "верный"));

    pass(595s);
    EXPECT_FALSE(dial(specialist));
    pass(3s);
    ASSERT_TRUE(dial(specialist));
    EXPECT_TRUE(enter(specialist, "верный"));
}

TEST_F(LanModeTest, DialsWithoutAPasswordKeepNobodyOut) {
    std::deque<test::Workplace> others;
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(dial(others.emplace_back(loop, pool, "444444444")));
    ASSERT_TRUE(dial(specialist));
    EXPECT_TRUE(enter(specialist, "верный"));
}

TEST_F(LanModeTest, ADialThatWasGivenUpOpensNothing) {
    const auto attempt = std::make_shared<LocalAttempt>(LocalAttempt{.number = 1, .session = {}, .on_cancel = {}});
    std::atomic<bool> found = false;
    forward_log([&](std::string_view text) { found = found || text.starts_with("адрес localhost"); });
    const auto ask = [&](ClientCommand command) {
        obey(specialist.host, {.command = std::make_shared<ClientCommand>(std::move(command)),
                               .role = Role::Admin,
                               .program = specialist.admin,
                               .scope = {},
                               .attempt = attempt,
                               .question = {}});
    };
    ask(command::ConnectAttempt{1, address});
    loop.poll();  // the name is being looked up, if it is not found already
    attempt->cancel();
    ask(command::CancelAttempt{1});
    EXPECT_TRUE(until([&] { return found.load(); }));
    forward_log({});
    loop.poll();
    EXPECT_TRUE(specialist.host.lan.dials.empty() && specialist.host.seats.outgoing.empty());
}

TEST_F(LanModeTest, ASearchOfTheNetworkHoldsNothingUp) {
    specialist.ask(specialist.admin, command::DiscoverLan{});
    specialist.ask(specialist.admin, command::Connect{"["});
    bool found = false, refused = false;
    EXPECT_TRUE(until([&] {
        for (const auto& event : test::sent_to(*specialist.admin)) {
            found |= std::holds_alternative<event::LanHosts>(event);
            refused |= std::holds_alternative<event::Notice>(event);
        }
        return found || refused;
    }));
    EXPECT_FALSE(found);
}

}  // namespace
}  // namespace qz::host
