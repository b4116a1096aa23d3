#include "host/sessions/power.h"

#include "platform/identity.h"
#include "platform/processes.h"
#include "support/logind.h"
#include "support/person.h"
#include "support/session.h"

namespace qz::host {
namespace {

using namespace proto::control;
using platform::PowerAction;
using testing::ElementsAre;

struct PowerTest : test::TwoPcs<> {
    test::LanSession joined = test::connect(specialist, pc);
    PowerTest() {
        settle(joined.viewer);
        forget();
    }
};

TEST_F(PowerTest, ACommandOnlyReachesThePcThatItIsMeantFor) {
    test::Logind logind;
    logind.sign_in("9", 1000, "anna");
    pc.host.access_hash = "set";
    specialist.ask(specialist.admin, command::Lock{}, "another session");
    EXPECT_THAT(test::texts_to(*specialist.admin), ElementsAre("Нет сеанса"));
    auto& stage = specialist.host.seats.outgoing.first()->visit.stage;
    stage = Visit::wants_code;
    specialist.ask(specialist.admin, command::Lock{});
    EXPECT_THAT(test::texts_to(*specialist.admin), ElementsAre("Нет сеанса"));
    stage = Visit::inside;
    specialist.ask(specialist.admin, command::Lock{});
    EXPECT_THAT(test::texts_to(*specialist.admin), ElementsAre("Блокировка запрошена"));
    EXPECT_TRUE(until_told(*pc.client, "Команда выполнена"));
    EXPECT_EQ(logind.asked("LockSession"), 1);

    logind.refuse("PowerOff", "b");
    specialist.ask(specialist.admin, command::PowerOff{});
    EXPECT_TRUE(until_told(*pc.client, "Команда не выполнена: выключение не запустилось (нет прав)"));
}

TEST_F(PowerTest, WhatWasSaidOnADeadLineIsNotDoneLater) {
    test::Logind logind;
    logind.sign_in("9", 1000, "anna");
    pc.host.access_hash = "set";
    joined.host.input_locked = true;
    joined.host.path.take_for_lost();
    pass(6s);
    specialist.ask(specialist.admin, command::SetInputLock{false});
    specialist.ask(specialist.admin, command::Lock{});
    const auto& told = joined.viewer.chat.history;
    EXPECT_TRUE(until([&] { return !told.empty() && told.back().text.contains("слишком поздно"); }));
    EXPECT_FALSE(joined.host.input_locked) << "what he wants to hold from now on does";
    pass(1s);
    specialist.ask(specialist.admin, command::Lock{});
    EXPECT_TRUE(until_told(*pc.client, "Команда выполнена"));
    EXPECT_EQ(logind.asked("LockSession"), 1);
}

TEST_F(PowerTest, WithoutAnAccessPasswordNobodyCouldComeBack) {
    test::Logind logind;
    for (const auto& command : std::initializer_list<proto::ControlMessage>{Reboot{}, PowerOff{}, SafeModeReboot{}}) {
        joined.viewer.path.send_control(command);
        EXPECT_TRUE(until_told(*pc.admin, "Нужен пароль доступа"));
    }
    const auto& told = joined.viewer.chat.history;
    EXPECT_TRUE(until([&] { return !told.empty() && told.back().text.contains("не задан пароль доступа"); }));
    settle(joined.viewer);

    pc.host.access_hash = "set";
    joined.viewer.path.send_control(SafeModeReboot{});
    EXPECT_TRUE(until_told(*pc.client, "Перезагрузка в безопасном режиме запрещена"));
    EXPECT_EQ(logind.asked("Reboot") + logind.asked("PowerOff"), 0);
}

TEST_F(PowerTest, WhoOnlyLooksIsToldThatNothingWasDone) {
    test::Logind logind;
    pc.host.access_hash = "set";
    joined.host.guest.rights = proto::policy::view;
    joined.viewer.path.send_control(Reboot{});
    const auto& told = joined.viewer.chat.history;
    EXPECT_TRUE(until([&] { return !told.empty() && told.back().text.contains("только смотреть"); }));
    EXPECT_EQ(logind.asked("Reboot"), 0);

    for (const bool down : {true, false, true})
        joined.viewer.path.send_surely(proto::Channel::input,
                                       proto::pack<proto::InputEvent>(proto::input::Key{65, down}));
    for (const int id : {1, 2})
        joined.viewer.path.send_surely(proto::Channel::clipboard, proto::text_parts(id, "a")[0]);
    joined.viewer.path.send_control(Reboot{});
    EXPECT_TRUE(until([&] { return told.size() == 4; }));  // once about all keys and copies
    EXPECT_THAT(told[1].text, testing::HasSubstr("клавиатура не действуют"));
    EXPECT_THAT(told[2].text, testing::HasSubstr("Буфер обмена не действует"));
}

struct KillProcess : test::PersonHere, testing::Test {};

TEST_F(KillProcess, EndsAProcessByItsNumber) {
    auto child = platform::start({.program = "/bin/sleep", .arguments = {"60"}});
    ASSERT_TRUE(child);
    EXPECT_EQ(kill_process(child->id()), fmt::format("процесс {} завершён", child->id()));
    EXPECT_TRUE(child->wait(5s));
    EXPECT_TRUE(child->exit_code());
    EXPECT_EQ(kill_process(child->id()), "процесс уже завершён или недоступен");
    EXPECT_EQ(kill_process(7), "такой процесс не трогаем");
}

TEST_F(KillProcess, LeavesTheProcessesOfOthersAlone) {
    if (!platform::is_administrator()) GTEST_SKIP() << "the system sees to it";
    test::sit_down(1000);
    const auto child = platform::start({.program = "/bin/sleep", .arguments = {"60"}, .dies_with_us = true});
    ASSERT_TRUE(child);
    EXPECT_EQ(kill_process(child->id()), "процесс уже завершён или недоступен");
    EXPECT_FALSE(child->wait(0s));
    EXPECT_TRUE(platform::Process::hold(child->id())->kill());
}

}  // namespace
}  // namespace qz::host
