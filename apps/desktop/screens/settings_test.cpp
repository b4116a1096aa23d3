#include "desktop/screens/settings.h"

#include <gmock/gmock.h>

#include "channel/events.h"
#include "desktop/screens/main_screen.h"
#include "proto/policy.h"
#include "support/stage.h"

namespace qz::desktop {
namespace {

using namespace proto::policy;

struct Settings : testing::Test {
    WindowState state{.linked = true};
    View shown{.screen = Screen::settings};
    test::Stage stage{[this](ui::Ui& ui) { settings_screen(ui, state, shown); }};

    void open(const char* tab) {
        stage.click(tab);
        stage.frames();
    }
    // The link takes what was noted.
    template <class Command>
    Command sent() {
        EXPECT_EQ(shown.done.sendings.size(), 1u);
        if (shown.done.sendings.empty()) return {};
        Sending sending = std::move(shown.done.sendings.front());
        shown.done = {};
        state.wishes.emplace_back();
        if (sending.wish) *sending.wish = state.wishes.size();
        return std::get<Command>(std::move(sending.command));
    }
    void answer(Outcome outcome) {
        for (Wish& wish : state.wishes)
            if (wish.outcome == Outcome::waits) wish.outcome = outcome;
        stage.frames();
    }
};

TEST_F(Settings, ASecondChangeOfTheRightsKeepsTheFirst) {
    open("Доступ");
    stage.click("Управление мышью и клавиатурой");
    EXPECT_EQ(sent<command::SetPasswordRights>().mask, view | files | clipboard);
    stage.click("Управление процессами");
    EXPECT_EQ(sent<command::SetPasswordRights>().mask, view | files | clipboard | processes);
    open("Файлы");
    stage.click("clipboard0");
    const auto policy = sent<command::SetFilePolicy>();
    EXPECT_EQ(policy.direction, choice::both_ways);
    EXPECT_EQ(policy.clipboard, choice::no_clipboard);

    answer(Outcome::done);
    state.password_rights = view | control;  // another program
    open("Доступ");
    stage.click("Управление процессами");
    EXPECT_EQ(sent<command::SetPasswordRights>().mask, view | control | processes);
}

// On a slow PC both presses come to one frame.
TEST_F(Settings, TwoChangesAtOnceBothCount) {
    open("Доступ");
    for (const char* name : {"Управление мышью и клавиатурой", "Управление процессами"})
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease})
            stage.mouse(type, stage.middle(name));
    stage.frames();
    ASSERT_EQ(shown.done.sendings.size(), 2u);
    EXPECT_EQ(std::get<command::SetPasswordRights>(shown.done.sendings.back().command).mask,
              view | files | clipboard | processes);
}

TEST_F(Settings, AWayFromTheMainScreenLeadsToTheTopOfATab) {
    stage.window.setFixedSize(480, 500);
    open("Доступ");
    const auto place = [&] { return stage.item("pass").rect.top(); };
    const auto top = place();
    stage.key(Qt::Key_End);
    stage.frames();
    ASSERT_LT(place(), top);
    test::Stage main_screen([this](ui::Ui& ui) { access_card(ui, state, shown); });
    main_screen.click("Настроить доступ по паролю");
    stage.frames();
    EXPECT_EQ(place(), top);
}

TEST_F(Settings, ARefusedWishIsForgotten) {
    open("Доступ");
    stage.click("Управление процессами");
    EXPECT_EQ(sent<command::SetPasswordRights>().mask, view | control | files | clipboard | processes);
    answer(Outcome::refused);  // whoever pressed wasn't the person
    open("Файлы");
    stage.click("clipboard0");
    sent<command::SetFilePolicy>();
    EXPECT_FALSE(shown.asked_rights.rights & processes);
    answer(Outcome::lost);
    open("Доступ");
    stage.click("Управление процессами");
    EXPECT_EQ(sent<command::SetPasswordRights>().mask, view | control | files | clipboard | processes);
}

TEST_F(Settings, WhatWasTypedStaysUntilTheServiceHasKeptIt) {
    open("Доступ");
    stage.window.focus(stage.item("devices").id);
    stage.type("123456789");
    const auto save = [&] {
        stage.window.press(stage.item("devices-save").id);
        stage.frames();
    };
    save();
    EXPECT_THAT(sent<command::SetAllowedDevices>().entries, testing::ElementsAre("123456789"));
    stage.frames();
    EXPECT_FALSE(stage.item("devices-save").enabled);
    for (const auto outcome : {Outcome::refused, Outcome::lost}) {
        answer(outcome);
        save();
        EXPECT_THAT(sent<command::SetAllowedDevices>().entries, testing::ElementsAre("123456789"));
    }
    state.allowed_devices = {"123456789"};
    answer(Outcome::done);
    EXPECT_FALSE(stage.item("devices-save").enabled);

    open("Сеть");
    stage.click("cidr");
    stage.type("10.0.0.0/8");
    for (int attempt = 0; attempt < 2; ++attempt) {
        answer(Outcome::refused);
        stage.click("subnet-add");
        EXPECT_THAT(sent<command::SetLanAllow>().subnets, testing::ElementsAre("10.0.0.0/8"));
    }
    answer(Outcome::done);
    EXPECT_FALSE(stage.item("subnet-add").enabled);
}

TEST_F(Settings, OneRightAlwaysRemains) {
    state.password_rights = control | processes;
    open("Доступ");
    stage.click("Управление мышью и клавиатурой");
    EXPECT_TRUE(shown.done.sendings.empty());
    stage.click("Управление процессами");
    EXPECT_EQ(sent<command::SetPasswordRights>().mask, control);
}

TEST_F(Settings, OnlyWholeIPv4SubnetsCanBeAdded) {
    state.lan_allow = {"10.0.0.0/8"};
    open("Сеть");
    stage.click("cidr");
    for (const auto& [typed, added] :
         std::initializer_list<std::pair<const char*, const char*>>{{" 192.168.1.0/24 ", "192.168.1.0/24"},
                                                                    {"10.1.2.3", "10.1.2.3/32"},
                                                                    {"192.168.1.5/24", nullptr},
                                                                    {"192.168.1.0/33", nullptr},
                                                                    {"192.168.1.0/", nullptr},
                                                                    {"fe80::/10", nullptr},
                                                                    {"/24", nullptr}}) {
        stage.type(typed);
        stage.key(Qt::Key_Return);
        if (added)
            EXPECT_THAT(sent<command::SetLanAllow>().subnets, testing::ElementsAre("10.0.0.0/8", added));
        else
            EXPECT_TRUE(shown.done.sendings.empty()) << typed;
        stage.key(Qt::Key_A, Qt::ControlModifier);
        stage.key(Qt::Key_Delete);
    }
}

TEST_F(Settings, APasswordStaysUntilTheServiceHasKeptIt) {
    open("Доступ");
    stage.click("pass");
    stage.type("8 signs!");
    open("Сеть");
    open("Доступ");
    stage.click("pass-set");
    EXPECT_EQ(sent<command::SetAccessPassword>().password.reveal(), "8 signs!");
    stage.frames();
    EXPECT_FALSE(stage.item("pass-set").enabled);

    for (const auto outcome : {Outcome::refused, Outcome::lost}) {
        answer(outcome);
        stage.click("pass-set");
        EXPECT_EQ(sent<command::SetAccessPassword>().password.reveal(), "8 signs!");
    }
    answer(Outcome::done);
    stage.type("!");
    stage.click("pass-set");
    EXPECT_TRUE(shown.done.sendings.empty());  // what was typed before has gone
}

TEST_F(Settings, APortIsAppliedOnlyWhenThePersonHasDoneWithIt) {
    const auto type = [&](const char* port) {
        open("Доступ");
        stage.window.focus(stage.item("lan-port").id);
        stage.frames();
        stage.key(Qt::Key_A, Qt::ControlModifier);
        stage.type(port);
    };
    type("4");
    stage.window.focus(0);  // a call takes the screen
    shown.tab = SettingsTab::network;
    stage.frames();
    open("Доступ");
    EXPECT_TRUE(shown.done.sendings.empty());

    type("5000");
    stage.key(Qt::Key_Return);
    EXPECT_EQ(sent<command::SetLanPort>().port, 5000);
    answer(Outcome::refused);
    EXPECT_TRUE(stage.shows("Порт не изменён: нажмите в поле Enter, чтобы повторить"));
    type("5001");
    stage.key(Qt::Key_Tab);
    EXPECT_EQ(sent<command::SetLanPort>().port, 5001);
    answer(Outcome::done);
    type("99999");
    stage.key(Qt::Key_Return);
    EXPECT_EQ(sent<command::SetLanPort>().port, 0) << "the service says what is wrong";
}

TEST_F(Settings, TellHowAnUpdateStands) {
    using Notice = event::UpdateNotice;
    open("О программе");
    const struct {
        UpdateOffer update;
        const char* shows;
        const char* button = nullptr;  // what can be installed
    } cases[]{{{.version = "0.73", .size = 524288, .state = Notice::offer},
               "Доступна версия 0.73 (1 МБ)",
               "Обновить до 0.73"},
              {{.version = "0.73", .state = Notice::downloading, .progress = 130}, "Загружаем… 100%"},
              {{.note = "серверы обновлений недоступны: update-1: нет ответа", .state = Notice::failed},
               "Сервер обновлений недоступен"},
              {{.version = "0.73", .note = "ArtifactProvenance", .state = Notice::failed, .may_retry = true},
               "Не удалось подтвердить подлинность служебных файлов. Подробности для поддержки — ниже",
               "Повторить обновление 0.73"},
              {{.note = "", .state = Notice::failed}, "Не удалось проверить обновления. Подробности записаны в журнал"},
              {{.state = 9}, "Состояние обновления неизвестно"}};
    for (const auto& test : cases) {
        state.update = test.update;
        stage.frames();
        EXPECT_TRUE(stage.shows(test.shows)) << test.shows;
        EXPECT_EQ(test.button && stage.shows(test.button), test.button != nullptr) << test.shows;
    }
    state.server_online = false;
    state.update = cases[2].update;
    stage.frames();
    EXPECT_FALSE(stage.shows(cases[2].shows)) << "nobody asked";
    stage.click("check-update");
    sent<command::UpdateCheck>();
    EXPECT_TRUE(stage.shows(cases[2].shows));

    state.update = cases[0].update;
    stage.frames();
    stage.click("update");
    EXPECT_TRUE(shown.update);
    state.sessions.push_back({.id = "s1"});
    stage.frames();
    EXPECT_FALSE(stage.item("update").enabled);
    EXPECT_FALSE(stage.item("reinstall").enabled);
}

}  // namespace
}  // namespace qz::desktop
