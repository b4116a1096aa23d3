#include "host/seats/action_log.h"

#include <fmt/format.h>

#include "host/sessions/opened.h"
#include "proto/policy.h"
#include "support/session.h"

namespace qz::host {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::SizeIs;

std::vector<std::filesystem::path> logs_in(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> logs;
    for (const auto& file : std::filesystem::directory_iterator(folder)) logs.push_back(file.path());
    std::ranges::sort(logs);
    return logs;
}

TEST(ActionLog, IsNewEachTimeAndPushesOutTheOldest) {
    test::ScratchDir folder;
    for (int i = 0; i < 200; ++i) {
        const auto name = folder / fmt::format("old-{:03}-actions.log", i);
        test::write_text(name, "");
        std::filesystem::last_write_time(name, std::filesystem::file_time_type::clock::now() - (300s - i * 1s));
    }
    test::write_text(folder / "заметки-actions.log", "");
    ASSERT_TRUE(ActionLog::create(folder.path(), "ab-12/34"));
    ASSERT_TRUE(ActionLog::create(folder.path(), "ab-12/34"));
    const auto logs = logs_in(folder.path());
    EXPECT_THAT(logs, SizeIs(201));
    EXPECT_THAT(logs[0].filename().string(), MatchesRegex("ab1234-20.*-actions.log"));
    EXPECT_EQ(logs[2].filename(), "old-002-actions.log");
}

// Whoever works here would do it before what nobody shall read.
TEST(ActionLog, CantBeFilled) {
    test::ScratchDir folder;
    auto log = ActionLog::create(folder.path(), "");
    const auto file = logs_in(folder.path()).at(0);
    log->list("раз\nдва\t");
    EXPECT_THAT(test::read_text(file), MatchesRegex("20[-0-9]+ [0-9:]+ раз два \n"));
    for (int i = 0; i < 2000; ++i) log->list(std::string(400, 'x'));
    for (int i = 0; i < 100'000; ++i) log->write(fmt::format("завершён процесс {}", i), "process");
    auto text = test::read_text(file);
    EXPECT_THAT(text, EndsWith(" завершён процесс 0\n"));
    EXPECT_THAT(text, HasSubstr(" журнал достиг предела размера, дальнейшие файлы в нём не перечисляются\n"));
    EXPECT_LE(text.size(), 0x80000 + 1000);

    advance_clock(1min);
    log->write_counts();
    log->write("Ввод на этом ПК выключен специалистом", "input");
    text = test::read_text(file);
    EXPECT_THAT(text, HasSubstr(" завершён процесс 99999 (за минуту раз: 99999)\n"));
    EXPECT_THAT(text, EndsWith(" Ввод на этом ПК выключен специалистом\n"));
}

struct SeatLog : test::TwoPcs<> {
    std::string log_of(const test::Workplace& pc) { return test::read_text(logs_in(pc.folder / "sessions").at(0)); }
};

TEST_F(SeatLog, TellsWhoCameAndWhatHeDid) {
    auto [viewer, host] = test::connect(specialist, pc);
    host.end_reason = "специалист завершил сеанс";
    alog(host, "Файл {}", 1);
    pc.host.seats.incoming[0].reset();
    const std::string time = "20[-0-9]+ [0-9:]+ ";
    EXPECT_THAT(
        log_of(pc),
        MatchesRegex(time +
                     "Подключён: 127.0.0.1, отпечаток [0-9A-F]+, способ: локальная сеть, доступ: просмотр, ввод, "
                     "файлы в обе стороны, буфер текст и файлы\n" +
                     time + "Файл 1\n" + time + "Завершён: специалист завершил сеанс\n"));
    EXPECT_THAT(log_of(specialist), EndsWith("Исходящий сеанс: к 127.0.0.1, способ: локальная сеть\n"));
}

TEST_F(SeatLog, HidesMostOfANumber) {
    auto& seat = *(pc.host.seats.incoming[0] = open_seat(pc.host, "s1"));
    seat.guest.specialist = "123456789";
    seat.guest.to_password = true;
    ensure_seat_log(pc.host, seat);
    EXPECT_THAT(log_of(pc), testing::HasSubstr("Подключён: ***789, по паролю доступа, способ: сервер"));
    EXPECT_THAT(logs_in(pc.folder / "sessions").at(0).filename().string(), testing::StartsWith("xxxxxx789-"));
}

TEST(Actions, AreDescribedInWords) {
    using namespace proto::policy;
    EXPECT_EQ(
        actions::describe_flags(view | processes | no_sound | files | no_files_out | clipboard | no_clipboard_files),
        "просмотр, процессы, без звука, файлы только к ПК, буфер только текст");
    EXPECT_EQ(actions::describe_flags(0), "без файлов, без буфера обмена");
    EXPECT_EQ(actions::file_line(true, true, "/a/b.txt", 5, true), "Файл к ПК: b.txt, 5 байт, принят");
    EXPECT_EQ(actions::file_line(false, false, "b.txt", 5, false), "Файл на удалённый ПК: b.txt, 5 байт, не отправлен");
}

}  // namespace
}  // namespace qz::host
