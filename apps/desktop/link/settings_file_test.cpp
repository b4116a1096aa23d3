#include "desktop/link/settings_file.h"

#include <gmock/gmock.h>

#include "support/scratch.h"

using namespace qz::test;
using testing::ElementsAre;

namespace qz::desktop {
namespace {

struct SettingsFile : testing::Test {
    const ScratchDir folder;

    std::expected<FileSettings, Problems> read(std::string_view text) const {
        write_text(folder / "settings.json", text);
        return read_settings(folder / "settings.json");
    }
    // Behind the two members that every file has.
    std::expected<FileSettings, Problems> read_members(std::string_view members) const {
        return read(R"({"format": "q-zandrel-client-config", "version": 2, )" + std::string(members) + "}");
    }
};

constexpr auto all_settings = R"({
  "format": "q-zandrel-client-config",
  "version": 2,
  "access_mode": "ask_when_window_open",
  "password_rights": {
    "view": true,
    "input": false
  },
  "file_direction": "from_pc",
  "clipboard": "text",
  "files_receive": true,
  "file_limit_mb": 2048,
  "idle_minutes": 240,
  "lan_only": false,
  "lan_discovery": true,
  "lan_direct": false,
  "lan_port": 47231,
  "tunnel": "this_pc_and_network",
  "allowed": [
    "123456789",
    "00FF00FF00FF00FF"
  ],
  "lan_allow": [],
  "lock_on_end": true,
  "autorun": false
}
)";

TEST_F(SettingsFile, IsWrittenAsItWasRead) {
    const auto settings = read(all_settings);
    ASSERT_TRUE(settings);
    EXPECT_EQ(settings->access_mode, FileSettings::Access::ask_when_window_open);
    EXPECT_EQ(settings->tunnel, FileSettings::Tunnels::this_pc_and_network);
    EXPECT_EQ(write_settings(*settings), all_settings);
    EXPECT_EQ(write_settings({}), "{\n  \"format\": \"q-zandrel-client-config\",\n  \"version\": 2\n}\n");
    EXPECT_EQ(read("\ufeff\ufeff" + write_settings({})), FileSettings());
}

TEST_F(SettingsFile, TakesDevicesAndSubnetsAsPeopleWriteThem) {
    const auto settings = read_members(
        R"("allowed": ["123 456 789", " # mine", "00-ff-00-ff-00-ff-00-ff", "123456789", ""],
           "lan_allow": [" 192.168.1.0/24 ", "10.0.0.1", "10.0.0.1/32"])");
    ASSERT_TRUE(settings);
    EXPECT_THAT(*settings->allowed, ElementsAre("123456789", "00FF00FF00FF00FF"));
    EXPECT_THAT(*settings->lan_allow, ElementsAre("192.168.1.0/24", "10.0.0.1/32"));
}

TEST_F(SettingsFile, SaysAllThatIsWrong) {
    EXPECT_THAT(
        read(R"({"version": "2", "lan_port": 0, "Lan_port": 1, "access_password": "x", "clipboard": "no",
                         "password_rights": {"view": 1, "files": true}, "allowed": ["Анна"], "lan_allow": ["10.0.0.1/8"],
                         "file_limit_mb": 20, "idle_minutes": -1, "autorun": 1})")
            .error(),
        ElementsAre("поле «format» должно быть «q-zandrel-client-config»", "поле «version» должно быть числом",
                    "неизвестное поле «Lan_port»",
                    "поле «access_password»: пароли, коды доступа, ключи и их хеши файлом настроек не переносятся",
                    "поле «allowed»: «Анна» — не номер из 9 цифр и не отпечаток локальной сети из 16 знаков",
                    "поле «autorun»: true или false", "поле «clipboard»: одно из off, text, text_and_files",
                    "поле «file_limit_mb»: 0 (запрет), 1, 10, 50, 100 или 2048 (прежний предел)",
                    "поле «idle_minutes»: целое число минут от 0 до 240",
                    "поле «lan_allow»: подсеть не разобрана: 10.0.0.1/8", "поле «lan_port»: целое число от 1 до 65535",
                    "поле «password_rights.files»: известны только view и input со значением true или false",
                    "поле «password_rights.view»: известны только view и input со значением true или false",
                    "поле «password_rights»: нужны оба значения — view и input"));
    EXPECT_THAT(read_members(R"("password_rights": {"view": false, "input": false}, "file_direction": "none")").error(),
                ElementsAre(no_right_left));
    EXPECT_TRUE(read_members(R"("password_rights": {"view": false, "input": false})"));
}

TEST_F(SettingsFile, RefusesWhatIsNone) {
    const struct {
        std::string text, problem;
    } cases[]{
        {"{\n  \"format\" 1}", "файл не разобран как JSON: строка 2, столбец 12"},
        {"{} x", "файл не разобран как JSON: строка 1, столбец 4"},
        {"[]", "в файле не объект JSON с настройками"},
        {std::string(65537, ' '), "файл больше 64 КБ — это не файл настроек Q-Zandrel"},
        {R"({"format": "q-zandrel-client-config", "version": 3})",
         "версия файла 3 новее этой программы (понимает до 2) — обновите Q-Zandrel Client"},
        {R"({"format": "q-zandrel-client-config", "version": 0})", "поле «version» должно быть числом"},
    };
    for (const auto& [text, problem] : cases) EXPECT_THAT(read(text).error(), ElementsAre(problem));
    EXPECT_THAT(read_settings(folder / "none").error(), ElementsAre(testing::StartsWith("файл не открылся: ")));
    EXPECT_THAT(read("\xff").error(), ElementsAre(testing::StartsWith("файл не прочитан как текст UTF-8: ")));
}

TEST_F(SettingsFile, IsToldInWords) {
    EXPECT_THAT(describe(*read(all_settings)),
                ElementsAre("Режим доступа: спрашивать при открытом окне", "Права по паролю: просмотр",
                            "Передача файлов: только от ПК", "Буфер обмена: только текст", "Приём файлов: включено",
                            "Максимальный размер файла: 2048 МБ", "Завершение при бездействии: 240 мин",
                            "Вход по паролю только из локальной сети: выключено",
                            "Обнаружение в локальной сети: включено", "Прямые подключения по локальной сети: выключено",
                            "UDP-порт прямых подключений: 47231", "Туннели: к этому ПК и частным сетям",
                            "Разрешённые устройства: 2", "Подсети локальной сети: без ограничения",
                            "Блокировка экрана после сеанса: включено", "Автозапуск окна: выключено"));
}

}  // namespace
}  // namespace qz::desktop
