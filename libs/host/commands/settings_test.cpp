#include "host/commands/settings.h"

#include "host/commands/commands.h"
#include "host/sessions/lan_mode.h"
#include "state/policies.h"
#include "support/ports.h"
#include "support/session.h"

namespace qz::host {
namespace {

struct SettingsTest : test::TwoPcs<> {
    std::string stored(const char* file) const { return test::read_text(pc.folder / file); }
};

TEST_F(SettingsTest, AreKeptAndTold) {
    struct {
        std::function<void()> change;
        const char *file, *content, *told;
    } cases[]{
        {[&] { pc.ask(pc.client, command::SetAccessMode{7}); }, "access_mode", "2", "Вход без пароля выключен"},
        {[&] { pc.ask(pc.client, command::SetAccessMode{1}); }, "access_mode", "1",
         "Вход без пароля: спрашивать при открытом окне"},
        {[&] { pc.ask(pc.client, command::SetIdleLimit{0}); }, "idle_min", "0", "Предел бездействия выключен"},
        {[&] { pc.ask(pc.client, command::SetIdleLimit{255}); }, "idle_min", "255",
         "Сеанс закроется через 255 мин бездействия"},
        {[&] { pc.ask(pc.client, command::SetLockOnEnd{true}); }, "lock_on_end", "1",
         "ПК заблокируется после последнего сеанса"},
        // Rights: 0x180 are the tunnels, which have a setting of their own.
        {[&] { pc.ask(pc.client, command::SetTunnelPolicy{2}); }, "access_profile", "399",
         "Туннели разрешены к этому ПК и частным сетям"},
        {[&] { pc.ask(pc.client, command::SetPasswordRights{0x80}); }, "access_profile", "399",
         "Доступ по паролю: полный"},
        {[&] { pc.ask(pc.client, command::SetFilePolicy{1, 1}); }, "access_profile", "495",
         "Политика данных: просмотр, ввод, файлы только к ПК, буфер только текст"},
        {[&] { pc.ask(pc.client, command::SetPasswordRights{0x1}); }, "access_profile", "385",
         "Доступ по паролю: только просмотр"},
        {[&] { pc.ask(pc.client, command::SetTunnelPolicy{0}); }, "access_profile", "1",
         "Туннели на этом ПК запрещены"},
        {[&] { pc.ask(pc.client, command::SetAllowedDevices{{"123 456 789", "", "-"}}); }, "allowed.txt", "123456789",
         "Список разрешённых сохранён"},
        {[&] { pc.ask(pc.client, command::SetLanAllow{{"# дом", " 10.1.0.0/16 ", "10.1.0.0/16", "192.168.7.7"}}); },
         "lan_allow", "10.1.0.0/16\n192.168.7.7/32", "Список подсетей сохранён"},
        {[&] { pc.ask(pc.client, command::SetFilesReceive{false}); }, "files_ok", "0", "Файлы запрещены"},
        {[&] { pc.ask(pc.client, command::SetLanOnly{true}); }, "lan-only", "on",
         "Принимаются подключения только из локальной сети"},
    };
    for (const auto& test : cases) {
        test.change();
        EXPECT_TRUE(until_told(*pc.client, test.told)) << test.told;
        EXPECT_EQ(stored(test.file), test.content) << test.told;
    }
    EXPECT_EQ(pc.host.lan.rules.allowed.size(), 2u);
    EXPECT_FALSE(pc.host.files_allowed);
}

TEST_F(SettingsTest, TheWindowHearsOnceWhatBecameOfEach) {
    const auto outcomes = [&]<class Command>(Command command) {
        constexpr auto place = proto::IndexIn<Command, CommandSet::Variant>::value;
        forget();
        pc.ask(pc.client, std::move(command));
        std::vector<std::optional<std::string>> told;
        const auto listen = [&] {
            for (const auto& event : test::sent_to(*pc.client))
                if (const auto* outcome = std::get_if<event::Outcome>(&event); outcome && outcome->command == place)
                    told.push_back(outcome->error);
            return !told.empty();
        };
        EXPECT_TRUE(until(listen));
        loop.run_for(20ms);
        listen();
        return told;
    };
    using testing::ElementsAre, testing::Optional;
    EXPECT_THAT(outcomes(command::SetIdleLimit{30}), ElementsAre(std::nullopt));
    EXPECT_THAT(outcomes(command::SetAutoUpdate{true}), ElementsAre(std::nullopt));
    EXPECT_THAT(outcomes(command::SetFilesReceive{false}), ElementsAre(std::nullopt));
    EXPECT_THAT(outcomes(command::SetFileLimit{7}),
                ElementsAre(Optional(std::string("Недопустимая политика размера файла"))));
    EXPECT_THAT(outcomes(command::SetAccessPassword{SecretText("1")}),
                ElementsAre(Optional(std::string("Пароль короче 8 символов"))));
    EXPECT_THAT(outcomes(command::ChatSend{"Добрый день"}), ElementsAre(Optional(std::string()))) << "nobody is here";
    test::connect(specialist, pc);
    EXPECT_THAT(outcomes(command::ChatSend{"Добрый день"}), ElementsAre(std::nullopt));
}

TEST_F(SettingsTest, WhoMayNotComeAnyMoreGoesAlsoFromThePassword) {
    const struct {
        std::function<void()> change;
        bool number_stays;  // else whoever comes from the local network does
    } cases[]{{[&] { pc.ask(pc.client, command::SetLanOnly{true}); }, false},
              {[&] { pc.ask(pc.client, command::SetLanDirect{false}); }, true},
              {[&] { pc.ask(pc.client, command::SetAllowedDevices{{"123 456 789"}}); }, true},
              {[&] { pc.ask(pc.client, command::SetLanAllow{{"10.1.0.0/16"}}); }, true}};
    int round = 0;
    for (const auto& [change, number_stays] : cases) {
        const auto index = std::to_string(++round), number = "s" + index, network = "lan-" + index;
        test::connect(specialist, pc, true, network);
        auto& seat = *pc.host.seats.incoming.place_for(number) = open_seat(pc.host, number);
        seat->guest.to_password = true;
        seat->guest.specialist = "123456789";
        const auto stays = [&](const std::string& session) { return pc.host.seats.by_session(session) != nullptr; };
        change();
        EXPECT_TRUE(until([&] { return !stays(number) || !stays(network); })) << index;
        EXPECT_EQ(stays(number), number_stays) << index;
        EXPECT_NE(stays(network), number_stays) << index;
    }
}

TEST_F(SettingsTest, SomeAreToldByTheirEchoAlone) {
    const auto echo = [&]<class Event>(auto command, const Event*) {
        std::optional<Event> told;
        pc.ask(pc.client, std::move(command));
        EXPECT_TRUE(until([&] {
            for (auto& event : test::sent_to(*pc.admin))
                if (auto* typed = std::get_if<Event>(&event)) told = std::move(*typed);
            return told.has_value();
        }));
        return std::move(told).value_or(Event());
    };
    EXPECT_FALSE(echo(command::SetLanDiscovery{false}, (event::LanDiscovery*)nullptr).on);
    EXPECT_FALSE(echo(command::SetLanDirect{false}, (event::LanDirect*)nullptr).on);
    EXPECT_FALSE(pc.host.lan.rules.visible || pc.host.lan.rules.direct);
    EXPECT_EQ(echo(command::SetSoundCapture{" speakers "}, (event::SoundCapture*)nullptr).device, "speakers");
    EXPECT_TRUE(echo(command::SetAutoUpdate{true}, (event::AutoUpdate*)nullptr).on);
    EXPECT_FALSE(echo(command::SetAutoUpdate{false}, (event::AutoUpdate*)nullptr).on);
    EXPECT_FALSE(auto_update(pc.folder.path()));
}

TEST_F(SettingsTest, ANewPortIsUsedAsSoonAsNoSessionNeedsTheOldOne) {
    const auto first = test::free_port(), second = test::free_port();
    const asio::ip::udp::socket other(loop, {asio::ip::udp::v4(), 0});
    const auto taken = other.local_endpoint().port();
    ASSERT_TRUE(open_lan_listener(pc.host, first));
    const auto answer = [&](std::uint16_t port, const std::string& text) {
        pc.ask(pc.client, command::SetLanPort{port});
        EXPECT_TRUE(until_told(*pc.client, text)) << text;
    };
    answer(0, "Порт прямых подключений должен быть от 1 до 65535");
    const auto busy = [&](std::uint16_t now) {
        answer(taken, fmt::format("UDP-порт {} занят; прямые подключения остались на порту {}", taken, now));
    };
    busy(first);
    EXPECT_FALSE(std::filesystem::exists(pc.folder / "lan-port"));  // the next start would find it taken too
    answer(second, "Новый порт локальной сети применён");
    EXPECT_EQ(pc.host.lan.port, second);
    test::connect(specialist, pc);
    busy(second);
    EXPECT_EQ(stored("lan-port"), std::to_string(second));
    answer(first, "будет применён после завершения активных сеансов по IP");
    EXPECT_EQ(pc.host.lan.port, second);
    EXPECT_EQ(stored("lan-port"), std::to_string(first));
}

TEST_F(SettingsTest, AListOfDevicesThatWouldLetInEverybodyOrNobodyIsNotKept) {
    const std::vector<std::string> no_keys{"Анна", "-"}, too_many(7000, "123456789");
    for (const auto& list : {no_keys, too_many}) {
        pc.ask(pc.client, command::SetAllowedDevices{list});
        EXPECT_TRUE(until_told(*pc.client, "Список не сохранился"));
        EXPECT_FALSE(std::filesystem::exists(pc.folder / "allowed.txt"));
    }
}

TEST_F(SettingsTest, ASubnetThatIsNoneChangesNothing) {
    pc.ask(pc.client, command::SetLanAllow{{"10.1.0.0/16", "10.1.2.3/16"}});
    EXPECT_TRUE(until_told(*pc.client, "Подсеть не разобрана: 10.1.2.3/16"));
    EXPECT_FALSE(std::filesystem::exists(pc.folder / "lan_allow"));
}

TEST_F(SettingsTest, WhatCanNotBeWrittenIsNotSaidToBeKept) {
    std::filesystem::remove_all(pc.folder.path());
    pc.ask(pc.client, command::SetIdleLimit{5});
    EXPECT_TRUE(until_told(*pc.client, "Настройка не сохранилась"));

    pc.ask(pc.client, command::SetFilesReceive{false});
    EXPECT_FALSE(pc.host.files_allowed);  // at once
    EXPECT_TRUE(until_told(*pc.client, "Настройка не сохранилась"));
}

TEST_F(SettingsTest, TheLargestFileIsToldToWhoAsks) {
    const auto answer = [&](auto command) {
        pc.ask(pc.client, command);
        std::optional<event::FileLimit> told;
        EXPECT_TRUE(until([&] {
            for (const auto& event : test::sent_to(*pc.client))
                if (const auto* limit = std::get_if<event::FileLimit>(&event)) told = *limit;
            return told.has_value();
        }));
        return told.value_or(event::FileLimit{});
    };
    EXPECT_EQ(answer(command::FileLimitGet{}).limit, 2147483648u);
    EXPECT_EQ(answer(command::SetFileLimit{50}).limit, 50u << 20);
    const auto refused = answer(command::SetFileLimit{5});
    EXPECT_EQ(refused.limit, 50u << 20);
    EXPECT_EQ(refused.error, "Недопустимая политика размера файла");
    EXPECT_EQ(answer(command::SetFileLimit{2048}).limit, 2147483648u);
    EXPECT_EQ(stored("file_limit_mb"), "legacy");
    EXPECT_EQ(answer(command::SetFileLimit{0}).limit, 0u);
    EXPECT_EQ(pc.host.file_limit, 0u);
}

TEST(FilePolicy, FollowsFromTheRights) {
    struct {
        std::uint32_t rights;
        int direction, clipboard, tunnels;
    } cases[]{{0x3c, 3, 2, 0}, {0x7c, 3, 1, 0}, {0x14, 2, 0, 0}, {0x24, 1, 0, 0}, {0, 3, 0, 0}, {0x180, 3, 0, 2}};
    for (const auto& test : cases) {
        EXPECT_EQ(file_policy(test.rights).direction, test.direction) << test.rights;
        EXPECT_EQ(file_policy(test.rights).clipboard, test.clipboard) << test.rights;
        EXPECT_EQ(tunnel_policy(test.rights).policy, test.tunnels) << test.rights;
    }
}

}  // namespace
}  // namespace qz::host
