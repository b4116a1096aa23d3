#include "desktop/link/presence.h"

#include <gtest/gtest.h>

#include "platform/service_manager.h"
#include "support/scratch.h"

using namespace qz::test;

namespace qz::desktop {
namespace {

TEST(RecentServiceProblem, IsTheLastLineOfAFreshLog) {
    const ScratchDir folder;
    const ScratchVariable state("QZ_CLIENT_DIR", folder.path());
    const auto log = folder / "logs/q-service.log";
    EXPECT_EQ(recent_service_problem(), std::nullopt);
    const std::string before = "2027-01-01 01:00:00 0.72a24 ";
    const struct {
        std::string text;
        std::optional<std::string> problem;
    } cases[]{
        {"сбой записи", "сбой записи"},
        {"путь 1: сервер a недоступен: Ошибка сети, сервер b на связи", "сервер a недоступен: Ошибка сети,"},
        {"связь потеряна, переподключение через 4 с: нет проверенного сертификата", "нет проверенного сертификата"},
        {"служба запущена, не мешать", std::nullopt},
        {"окно Client принято службой", std::nullopt},
        {"видео: отправка ok 570 / сбой 0; ввод (кнопок 0, клавиш 0, отклонено 0)", std::nullopt},
        {"не " + std::string(200, 'x'), "не " + std::string(137, 'x')},
    };
    for (const auto& [text, problem] : cases) {
        write_text(log, before + "сбой раньше\n" + before + text + "\r\n\n");
        EXPECT_EQ(recent_service_problem(), problem) << text;
    }
    write_text(log, "сбой без времени");
    EXPECT_EQ(recent_service_problem(), std::nullopt);
    write_text(log, before + "сбой записи\n");
    std::filesystem::last_write_time(log, std::filesystem::file_time_type::clock::now() - std::chrono::seconds(91));
    EXPECT_EQ(recent_service_problem(), std::nullopt);
}

TEST(MakeSureServiceRuns, SaysThatARegisteredOneCannotBeStarted) {
    const ScratchDir pc;
    const ScratchVariable root("QZ_PLATFORM_ROOT", pc.path()), state("QZ_CLIENT_DIR", std::nullopt);
    ASSERT_TRUE(platform::create_service("QZandrelService", {.command = "\"/opt/Q-Zandrel/q-service\""}));
    EXPECT_EQ(make_sure_service_runs(), "Служба Q-Zandrel остановлена");
}

}  // namespace
}  // namespace qz::desktop
