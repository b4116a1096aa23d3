#include "state/access_password.h"
#include "support/session.h"

namespace qz::host {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct PasswordTest : test::TwoPcs<> {
    std::string stored(const char* file) const { return test::read_text(pc.folder / file); }
    void set(std::string password) { pc.ask(pc.client, command::SetAccessPassword{SecretText(std::move(password))}); }
};

TEST_F(PasswordTest, LetsASpecialistInWhoKnowsIt) {
    set("верный пароль");
    ASSERT_TRUE(until_told(*pc.client, "Пароль доступа задан. Новые сеансы идут по нему."));
    EXPECT_EQ(stored("access.hash"), pc.host.access_hash);
    EXPECT_TRUE(access_password_matches("верный пароль", pc.host.access_hash));
    EXPECT_EQ(password_epoch(pc.folder.path()), 1u);

    const auto joined = test::connect(specialist, pc, true);
    specialist.ask(specialist.admin, command::Access{joined.viewer.session, SecretText("не тот пароль")});
    EXPECT_TRUE(until_told(*specialist.admin, "Неверный пароль доступа"));
    EXPECT_FALSE(joined.host.let_in());
    specialist.ask(specialist.admin, command::Access{joined.viewer.session, SecretText("верный пароль")});
    EXPECT_TRUE(until([&] { return joined.host.let_in(); }));
}

TEST_F(PasswordTest, HasBounds) {
    struct {
        std::string password, answer;
    } cases[]{{"семь...", "Пароль короче 8 символов"},
              {std::string(257, 'x'), "Пароль длиннее 256 символов"},
              {std::string(256, 'x'), "Пароль доступа задан. Новые сеансы идут по нему."},
              {"восемь..", "Пароль доступа задан. Новые сеансы идут по нему."}};
    for (const auto& [password, answer] : cases) {
        set(password);
        EXPECT_TRUE(until_told(*pc.client, answer)) << password;
    }
}

TEST_F(PasswordTest, CountsOnlyWhenItIsKept) {
    const std::filesystem::path folder = pc.folder.path(), away = folder.native() + ".away";
    rename(folder, away);
    set("верный пароль");
    EXPECT_TRUE(until_told(*pc.client, "Пароль не сохранился"));
    rename(away, folder);
    test::write_text(folder / "access.hash/in the way", "");
    EXPECT_FALSE(pc.host.access_hash);
    pc.host.access_hash = "set";
    pc.ask(pc.client, command::AccessReset{});
    EXPECT_TRUE(until_told(*pc.client, "Пароль не стёрся"));
    EXPECT_TRUE(pc.host.access_hash);
}

TEST_F(PasswordTest, OnceItIsGoneNobodyIsAskedForIt) {
    set("верный пароль");
    ASSERT_TRUE(until_told(*pc.client, "Пароль доступа задан"));
    test::connect(specialist, pc, true, "lan-1111111111111111");
    const auto working = test::connect(specialist, pc, false, "lan-2222222222222222");
    ASSERT_TRUE(until([&] { return working.host.let_in(); }));
    forget();
    pc.ask(pc.client, command::AccessReset{});

    std::vector<ServiceEvent> told;
    ASSERT_TRUE(until([&] {
        std::ranges::move(test::sent_to(*pc.client), std::back_inserter(told));
        const auto* last = told.empty() ? nullptr : std::get_if<event::Outcome>(&told.back());
        return last && !last->error;
    }));
    EXPECT_THAT(pc.host.seats.live_ids(), ElementsAre("lan-2222222222222222"));
    EXPECT_TRUE(until([&] { return !pc.host.seats.by_session("lan-1111111111111111"); }));
    EXPECT_EQ(stored("access.hash"), "");
    EXPECT_EQ(password_epoch(pc.folder.path()), 2u);
    // The window starts anew with the first event, so it hears of the running session again.
    const auto ready = std::ranges::find_if(told, [](const auto& event) { return event.index() == 0; });
    ASSERT_NE(ready, told.end());
    EXPECT_FALSE(std::get<event::Ready>(*ready).password_set);
    EXPECT_TRUE(std::any_of(ready, told.end(), [](const ServiceEvent& event) {
        const auto* live = std::get_if<event::LiveSessions>(&event);
        return live && live->sessions.size() == 1;
    }));
}

TEST_F(PasswordTest, TheSecondFactorIsKeptInTheSameWay) {
    const auto set_code = [&](std::string code) { pc.ask(pc.client, command::SetAccessFactor{SecretText(code)}); };
    set_code("три");
    EXPECT_TRUE(until_told(*pc.client, "Код короче 4 символов"));
    set_code("кодж");
    EXPECT_TRUE(until_told(*pc.client, "Код доступа задан. Новые сеансы спрашивают его после пароля."));
    EXPECT_TRUE(access_password_matches("кодж", stored("access.factor")));
    const auto joined = test::connect(specialist, pc, true);
    joined.host.guest.stage = Guest::owes_code;
    set_code("");
    EXPECT_TRUE(until_told(*pc.client, "Код доступа снят"));
    EXPECT_FALSE(pc.host.factor_hash);
    EXPECT_EQ(stored("access.factor"), "");
    EXPECT_TRUE(joined.host.let_in()) << "he has shown the password, and there is no code to show";
}

}  // namespace
}  // namespace qz::host
