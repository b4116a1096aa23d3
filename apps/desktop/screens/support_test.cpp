#include <gmock/gmock.h>

#include "desktop/screens/diagnostics.h"
#include "desktop/screens/journals.h"
#include "desktop/screens/window_facts.h"
#include "support/scratch.h"

namespace qz::desktop {
namespace {

using testing::HasSubstr, testing::Not;

TEST(Support, ListsJournalsAndNothingElse) {
    const test::ScratchDir folder;
    EXPECT_TRUE(session_journals(folder / "missing").value().empty());
    for (const char* name : {"x-actions.log", "-actions.log", "a b-actions.log", "notes.txt"})
        test::write_text(folder / name, "12");
    std::filesystem::create_directory(folder / "y-actions.log");
    const auto journals = session_journals(folder.path());
    ASSERT_EQ(journals.value().size(), 1u);
    EXPECT_EQ(journals->front().name, "x-actions.log");
    EXPECT_EQ(journals->front().size, 2u);

    std::filesystem::create_directory_symlink(folder.path(), folder / "link");
    EXPECT_EQ(session_journals(folder / "link").error().text, "Каталог журналов не должен быть ссылкой");
}

TEST(Support, TheReportTellsLocalAddressesOnlyWhenAsked) {
    const WindowState state{.linked = true, .number = "649373074", .lan_addresses = {"192.168.0.5"}};
    const auto report = diagnostics(state, 800, 600);
    EXPECT_THAT(report_text(report, {}), testing::AllOf(Not(HasSubstr("192.168")), Not(HasSubstr("649"))));
    EXPECT_THAT(report_text(report, {.local_addresses = true}), HasSubstr("Локальная сеть: 192.168.0.5\n"));
    EXPECT_THAT(report_text(report, {.environment = false, .link = false}),
                testing::AllOf(HasSubstr("[локальные IP исключены]"), Not(HasSubstr("Связь:")), Not(HasSubstr("ОС:"))));
}

TEST(Support, SavesWindowFactsAsJsonOnly) {
    const test::ScratchDir folder;
    const WindowFacts facts{.scale = 1.2345, .width = 0, .height = 600};
    EXPECT_THAT(metadata(facts), testing::AllOf(HasSubstr("1.23,"), HasSubstr("\"window_points\": null")));
    EXPECT_EQ(save_facts(folder / "facts.txt", facts), "Выберите файл с расширением .json");
    EXPECT_EQ(save_facts(folder / "facts.JSON", facts), "");
    EXPECT_THAT(test::read_text(folder / "facts.JSON"), HasSubstr("qzandrel-ui-repro-v1"));
}

}  // namespace
}  // namespace qz::desktop
