// Every setting, changed in the window of the person at a PC.
#include <gmock/gmock.h>

#include "support/client.h"
#include "support/program.h"

using namespace qz;

namespace {

struct ClientSettings : testing::Test {
    test::Service service;
    const std::string file = service.folder / "settings.json",
                      sound_server = "unix:" + (service.folder / "sound").native();
    platform::Child sound = test::start_program(
        "env HOME=" + service.folder.path().native() + " XDG_RUNTIME_DIR=" + service.folder.path().native() +
        " pulseaudio -n --daemonize=no --use-pid-file=no --exit-idle-time=-1 --disable-shm=yes"
        " -L 'module-native-protocol-unix socket=" +
        (service.folder / "sound").native() + " auth-anonymous=1' -L 'module-null-sink sink_name=speakers'");
    test::Client client{service, {}, {"PULSE_SERVER=" + sound_server, "QZ_UI_SAVE=" + file, "QZ_UI_FILE=" + file}};

    ~ClientSettings() override { test::end_program(sound); }
    void SetUp() override {
        ASSERT_TRUE(test::soon([&] { return client.state()["online"] == true; }));
        act({"press settings"});
    }

    void act(std::initializer_list<std::string> lines) {
        for (const auto& line : lines) client.command(line);
    }
    bool keeps(const char* file, const std::string& content) {
        return test::soon([&] { return test::read_text(service.folder / "state" / file) == content; });
    }
    bool shows(const std::string& field) {
        return test::soon(
            [&] { return std::ranges::count(client.state()["fields"].get<std::vector<std::string>>(), field) == 1; });
    }
};

TEST_F(ClientSettings, ReachTheService) {
    const auto port = std::to_string(test::free_port());
    const struct {
        std::initializer_list<std::string> lines;
        const char* file;
        std::string content;
    } cases[]{
        {{"press Доступ", "press Управление процессами"}, "access_profile", "527"},
        {{"press Управление мышью и клавиатурой"}, "access_profile", "525"},
        {{"press Передавать звук этого ПК"}, "access_profile", "8717"},
        {{"press qz-capture-device", "press qz-capture-device1"}, "sound-capture", "speakers"},
        {{"press Вход только по паролю"}, "access_mode", "2"},
        {{"focus devices", "text 123 456 789", "press devices-save"}, "allowed.txt", "123456789"},
        {{"press qz-idle-limit", "press qz-idle-limit3"}, "idle_min", "30"},
        {{"press lan-only"}, "lan-only", "on"},
        {{"press lan-discovery"}, "lan-discovery", "off"},
        {{"press lan-direct"}, "lan-direct", "off"},
        {{"focus lan-port", "ctrl A", "text " + port, "key Enter"}, "lan-port", port},
        {{"press mode2"}, "access_profile", "9101"},
        {{"press Файлы", "press direction1"}, "access_profile", "9133"},
        {{"press clipboard1"}, "access_profile", "9197"},
        {{"press size2"}, "file_limit_mb", "50"},
        {{"press lock-on-end"}, "lock_on_end", "1"},
        {{"press files-receive"}, "files_ok", "0"},
        {{"press Сеть", "focus cidr", "text 192.168.0.0/16", "press subnet-add"}, "lan_allow", "192.168.0.0/16"},
        {{"press subnet-remove"}, "lan_allow", ""},
        {{"press Общие", "press autorun"}, "autorun.off", "0"},
    };
    for (const auto& test : cases) {
        if (test.content == "speakers" && !test::has_sound_server()) continue;
        act(test.lines);
        EXPECT_TRUE(keeps(test.file, test.content))
            << *test.lines.begin() << ": " << test::read_text(service.folder / "state" / test.file);
    }
}

TEST_F(ClientSettings, LetSpecialistsInByPasswordAndCode) {
    act({"press Доступ", "focus pass", "text отворись", "key Escape", "press pass-set"});
    ASSERT_TRUE(test::soon([&] { return client.offers("pass-reset"); }));
    act({"focus code", "text 2468", "press code-set"});
    EXPECT_TRUE(test::soon([&] { return client.offers("code-remove"); }));
    act({"press code-remove"});
    EXPECT_TRUE(test::soon([&] { return client.offers("code-remove!off"); }));
    act({"press pass-reset", "press confirm"});
    EXPECT_TRUE(test::soon([&] { return !client.offers("pass-reset"); }));
}

TEST_F(ClientSettings, ShowWhatOthersSetAndGoBackWhenRefused) {
    act({"press Доступ"});
    const auto other = service.window(Role::Client);
    const auto port = test::free_port();
    other->send(command::SetLanPort{port});
    EXPECT_TRUE(shows(fmt::format("lan-port={}", port)));

    const auto state = service.folder / "state", away = service.folder / "away";
    rename(state, away);
    create_directory_symlink(away, state);  // its log goes on, but nothing is kept through a link
    test::write_text(state, "in the way");
    act({"focus devices", "text 123456789", "press devices-save"});
    EXPECT_TRUE(test::soon([&] { return client.state()["toast"] == "Список не сохранился"; }));
    EXPECT_TRUE(shows("devices=123456789")) << "what was typed waits until it is kept";
    std::filesystem::remove(state);
    remove(state);
    rename(away, state);
    act({"focus devices", "ctrl A", "text Anna", "press devices-save"});
    EXPECT_TRUE(
        test::soon([&] { return client.state()["toast"] == "«Anna» — не номер из 9 цифр и не отпечаток устройства"; }));
}

TEST_F(ClientSettings, TravelInAFile) {
    act({"press config-export"});
    ASSERT_TRUE(test::soon([&] { return client.state()["toast"] == "Настройки экспортированы"; }));
    service.window(Role::Client)->send(command::SetIdleLimit{60});
    ASSERT_TRUE(keeps("idle_min", "60"));
    act({"press config-import"});
    ASSERT_TRUE(test::soon([&] { return client.offers("confirm"); }));
    act({"key Enter"});
    EXPECT_TRUE(client.offers("confirm"));
    act({"press confirm"});
    EXPECT_TRUE(test::soon([&] { return client.state()["toast"] == "Применено настроек: 16"; }));
    EXPECT_TRUE(keeps("idle_min", "15"));

    std::filesystem::create_directories(service.folder / "state/autorun.off/x");  // can't be removed
    act({"press config-import"});
    ASSERT_TRUE(test::soon([&] { return client.offers("confirm"); }));
    act({"press confirm"});
    EXPECT_TRUE(test::soon([&] {
        return client.state()["toast"].get<std::string>().starts_with("Импорт настроек: Автозапуск не записался");
    }));
}

TEST_F(ClientSettings, OpenOnlyWithTheMasterPassword) {
    act({"focus master", "text ключ", "press master-change"});
    const auto hash = service.folder / "state/master.hash";
    ASSERT_TRUE(test::soon([&] { return exists(hash); }));
    EXPECT_THAT(test::read_text(hash), testing::StartsWith("$argon2id$v=19$m=19456,t=2,p=1$"));
    const auto screen = [&] { return client.state()["screen"]; };
    act({"press back", "press settings"});
    EXPECT_EQ(screen(), "main");
    act({"text замок", "key Enter"});
    EXPECT_TRUE(test::soon([&] { return client.offers("gate-open!off"); }));
    EXPECT_EQ(screen(), "main");
    act({"text ключ", "key Enter"});
    EXPECT_TRUE(test::soon([&] { return screen() == "settings"; }));
    act({"focus master", "text ключ", "press master-change"});
    EXPECT_TRUE(test::soon([&] { return !exists(hash); }));
}

}  // namespace
