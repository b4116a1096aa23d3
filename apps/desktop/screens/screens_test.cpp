#include <gmock/gmock.h>

#include "desktop/screens/addresses.h"
#include "desktop/screens/layers.h"
#include "support/stage.h"

using qz::test::Stage;
namespace qz::desktop {
namespace {

TEST(Screens, AddressesThatASpecialistReachesComeFirst) {
    EXPECT_THAT(likely_first({"172.20.1.1", "fe80::1", "169.254.3.4", "192.168.0.5", "172.32.0.1", "10.1.2.3"}),
                testing::ElementsAre("192.168.0.5", "10.1.2.3", "fe80::1", "172.32.0.1", "172.20.1.1", "169.254.3.4"));
}

struct Question : testing::Test {
    std::optional<Confirmation> asked;
    int yes = 0;
    Stage stage{[this](ui::Ui& ui) {
        if (ui::button(ui, {.text = "Спросить"})) asked = question;
        yes += confirmed(ui, "question", asked);
    }};
    Confirmation question{.title = "Обновить?", .text = "Окно перезапустится", .confirm = "Обновить"};
};

TEST_F(Question, IsNotAnsweredByTheKeyThatAskedIt) {
    stage.key(Qt::Key_Tab);
    stage.key(Qt::Key_Return);
    EXPECT_TRUE(asked);
    EXPECT_EQ(yes, 0);
    stage.key(Qt::Key_Return);
    EXPECT_FALSE(asked);
    EXPECT_EQ(yes, 1);
}

TEST_F(Question, AboutADangerNeedsMoreThanEnter) {
    question.danger = true;
    stage.click("Спросить");
    stage.key(Qt::Key_Return);
    EXPECT_TRUE(asked);
    stage.click("confirm");
    EXPECT_EQ(yes, 1);
}

TEST_F(Question, IsTakenBackByEscapeWhateverElseIsPressed) {
    stage.click("Спросить");
    QTest::keyClick(stage.window.focusWidget(), Qt::Key_Return);
    stage.key(Qt::Key_Escape);
    EXPECT_FALSE(asked);
    stage.click("Спросить");
    stage.click(QPointF(5, 5));
    EXPECT_FALSE(asked);
    EXPECT_EQ(yes, 0);
}

TEST(Layers, AnUpdateWaitsForRequestsAndSessions) {
    WindowState state;
    View view{.update = about_update("0.73")};
    ASSERT_EQ(top_layer(state, view), Layer::update);
    Stage stage([&](ui::Ui& ui) {
        if (const auto layer = top_layer(state, view)) draw_layer(ui, *layer, state, view);
    });
    EXPECT_TRUE(
        stage.shows("Вышла версия 0.73. Установить сейчас? Окно перезапустится. Обновление возможно только "
                    "после завершения активных сеансов."));
    state.requests.push_back({.id = "s1"});
    EXPECT_FALSE(top_layer(state, view));
    state.requests.clear();
    state.sessions.push_back({.id = "s1"});
    stage.click("confirm");
    EXPECT_TRUE(view.done.sendings.empty());

    state.sessions.clear();
    view.update = about_update("0.73");
    stage.frames();
    stage.click("confirm");
    ASSERT_EQ(view.done.sendings.size(), 1u);
    EXPECT_TRUE(std::holds_alternative<command::UpdateApply>(view.done.sendings[0].command));
}

}  // namespace
}  // namespace qz::desktop
