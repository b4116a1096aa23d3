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

}  // namespace qz::text
