#include "text/text.h"

#include <gtest/gtest.h>

#include "support/scratch.h"

namespace qz::text {

// The choice is read once in a process, so each case has its own; such tests run before all others.
TEST(LanguageDeathTest, ComesFromThePersonsFile) {
    test::ScratchDir folder;
    test::ScratchVariable state("QZ_CLIENT_DIR", folder.path());
    EXPECT_EXIT(exit(int(language())), testing::ExitedWithCode(0), "");

    const std::pair<std::string, Language> cases[] = {
        {"EN\r\n", Language::english},
        {" English ", Language::english},
        {"en-Us", Language::english},
        {"en" + std::string(40, ' '), Language::english},
        {"en_US", Language::russian},
        {"ru", Language::russian},
        {"", Language::russian},
        {"\xef\xbb\xbf"
         "en",
         Language::russian},
        {std::string("en\xff"), Language::russian},
    };
    for (const auto& [content, expected] : cases) {
        test::write_text(folder / "language.txt", content);
        EXPECT_EXIT(exit(int(language())), testing::ExitedWithCode(int(expected)), "") << content;
    }
}

TEST(Language, ChangesOnceItIsSaved) {
    test::ScratchDir folder;
    test::ScratchVariable state("QZ_CLIENT_DIR", folder / "new/folder");
    ASSERT_TRUE(set_language(Language::english));
    EXPECT_EQ(test::read_text(folder / "new/folder/language.txt"), "en");
    EXPECT_EQ(tr("Пароль"), "Password");

    test::ScratchVariable unusable("QZ_CLIENT_DIR", folder / "new/folder/language.txt/below");
    EXPECT_FALSE(set_language(Language::russian));
    EXPECT_EQ(language(), Language::english);
}

TEST(Texts, AreFoundWholeAndFilledInOrder) {
    test::ScratchDir folder;
    test::ScratchVariable state("QZ_CLIENT_DIR", folder.path());
    ASSERT_TRUE(set_language(Language::english));
    EXPECT_EQ(tr("пароль"), "password");
    EXPECT_EQ(tr("Пароль "), "Пароль ");
    EXPECT_EQ(format("Шаг {} из {}", 2, 4), "Step 2 of 4: setup in one minute");
    EXPECT_EQ(format("Шаг {} из {}", "{}"), "Step {} of {}: setup in one minute");
    EXPECT_EQ(format("осталось ~{} мин", 5, 6), "~5 min left");

    ASSERT_TRUE(set_language(Language::russian));
    EXPECT_EQ(tr("Пароль"), "Пароль");
    EXPECT_EQ(format("Шаг {} из {}", 2, std::string("четырёх")), "Шаг 2 из четырёх");
}

TEST(Messages, KeepTheirValues) {
    test::ScratchDir folder;
    test::ScratchVariable state("QZ_CLIENT_DIR", folder.path());
    const std::string card =
        "Q-Zandrel Client\r\nНомер: 649373074\nПодключение 123456789 отклонено: на ПК уже три сеанса";
    ASSERT_TRUE(set_language(Language::russian));
    EXPECT_EQ(tr_message(card), card);

    ASSERT_TRUE(set_language(Language::english));
    const std::pair<std::string, std::string> cases[] = {
        {card,
         "Q-Zandrel Client\nNumber: 649373074\nConnection from 123456789 declined: the PC already has three sessions"},
        {"Сеанс закрыт: Файл ушёл: пароль", "Session closed: File sent: пароль"},
        {"Файл ушёл: отчёт.txt\nещё строка\n", "File sent: отчёт.txt\nещё строка\n"},
        {"адрес не найден", "адрес не найден"},  // the template's two ends overlap
        {"адрес 10.0.0.7 не найден", "Address 10.0.0.7 was not found"},
        {"нет ответа", "no answer"},
        {"Файл а: б: нет ответа", "File а: б: no answer"},
        {"Политика данных: просмотр, ввод, без файлов", "Data policy: viewing, control, no files"},
        {"Очистить 1 запись", "Clear 1 entry"},
        {"Очистить 21 запись", "Clear 21 entries"},
        {"5 записей", "5 entries"},
        {"", ""},
    };
    for (const auto& [russian, english] : cases) EXPECT_EQ(tr_message(russian), english);
}

}  // namespace qz::text
