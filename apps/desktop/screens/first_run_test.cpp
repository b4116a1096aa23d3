/*
 * Checks how the agreement and news texts are parsed, and walks through the screens of a first
 * start. The fixture plays the part of the window's loop: it draws the current screen, then moves
 * to the one that screen asked for in view.done.go_to. Clicks and frames therefore change `view`,
 * while acceptance and progress are read back from disk through first_screen().
 */
#include "desktop/screens/first_run.h"

#include <gmock/gmock.h>

#include "desktop/profile/folder.h"
#include "desktop/screens/long_texts.h"
#include "desktop/screens/screens.h"
#include "support/scratch.h"
#include "support/stage.h"

namespace qz::desktop {
namespace {

TEST(LongTexts, TheAgreementIsShownWithoutItsTitleAndMarks) {
    using enum AgreementBlock::Kind;
    // What stands before the first numbered heading gives no blocks, its "---" included, while the
    // "---" after "Two" becomes a rule.
    EXPECT_THAT(read_agreement("> note\n# ЛИЦЕНЗИОННОЕ СОГЛАШЕНИЕ\n## на использование\n**ПРОЕКТ**  \n---\n"
                               "## 1. *One*\n\n- **a** b\n### Two\n---\nc"),
                testing::ElementsAre(AgreementBlock{heading, "1. One"}, AgreementBlock{paragraph, "• a b"},
                                     AgreementBlock{subheading, "Two"}, AgreementBlock{rule, ""},
                                     AgreementBlock{paragraph, "c"}));
}

TEST(LongTexts, NewsOfOtherProgramsAreLeftOut) {
    EXPECT_THAT(
        read_news("# News\n- no\n## Admin 2\n- no\n## Client/Admin 2\n- a `b`\nno\n## Client 1\n## Other\n- no"),
        testing::ElementsAre(NewsSection{"Client/Admin 2", {"a `b`"}}));
}

struct FirstRun : testing::Test {
    const test::ScratchDir folder;
    // The order of members matters: the variables need the folder's path, and they must be set
    // before first_screen() runs in the initialiser of `view`.
    const test::ScratchVariable root{"QZ_PLATFORM_ROOT", folder.path()}, local{"LOCALAPPDATA", folder.path()},
        state_folder{"QZ_CLIENT_DIR", folder / "state"};
    WindowState state;
    View view{.screen = first_screen()};
    test::Stage stage{[this](ui::Ui& ui) {
        drawn_by(view.screen)(ui, state, view);
        // The exchange empties go_to, so a request moves the window once and not again on the next
        // frame.
        if (view.done.go_to) view.screen = *std::exchange(view.done.go_to, {});
    }};
};

TEST_F(FirstRun, SaysWhoWaitsBehindTheAgreement) {
    state.requests.push_back({.id = "s1", .name = "Анна"});
    stage.frames();
    EXPECT_TRUE(stage.shows("«Анна» хочет подключиться и ждёт ответа. Запрос откроется, когда вы примете соглашение."));
    stage.window.setFixedSize(440, 290);  // on the lowest screens
    stage.frames();
    EXPECT_LE(stage.item("accept").rect.bottom(), 290);
    const auto& who =
        stage.item("«Анна» хочет подключиться и ждёт ответа. Запрос откроется, когда вы примете соглашение.");
    EXPECT_FALSE(who.visible.isEmpty());
}

TEST_F(FirstRun, SaysWhoWorksHereAlready) {
    state.sessions = {{.id = "s1", .number = "620137204", .rights = 3}};
    stage.frames();
    EXPECT_TRUE(stage.shows("Специалист подключён к этому ПК: 620 137 204 · \u2068Специалист\u2069"));
}

TEST_F(FirstRun, AsksOnceAndAgainWhenTheAgreementHasChanged) {
    ASSERT_EQ(view.screen, Screen::agreement);
    stage.click("accept");
    // Without the tick in the box, "accept" leaves the agreement where it is.
    ASSERT_EQ(view.screen, Screen::agreement);
    stage.click("Я ознакомился с лицензионным соглашением и принимаю его условия");
    stage.click("accept");
    ASSERT_EQ(view.screen, Screen::first_steps);
    // Acceptance is already stored at this point, so a restart before the three steps are done
    // resumes at them.
    EXPECT_EQ(first_screen(), Screen::first_steps);
    for (int step = 0; step < 3; ++step) stage.click("wizard-next");
    EXPECT_EQ(view.screen, Screen::main);
    EXPECT_EQ(first_screen(), Screen::main);

    // A line break after the digest doesn't matter. A different digest brings the agreement back,
    // even though the steps were finished.
    test::write_text(own_file("license.accepted"), agreement_digest() + "\n");
    EXPECT_EQ(first_screen(), Screen::main);
    test::write_text(own_file("license.accepted"), "0123456789abcdef");
    EXPECT_EQ(first_screen(), Screen::agreement);
}

}  // namespace
}  // namespace qz::desktop
