#include <gmock/gmock.h>

#include <QLineEdit>
#include <QMenu>
#include <memory>

#include "support/scratch.h"
#include "support/stage.h"

using namespace qz::ui;
using qz::test::Stage;

TEST(Widgets, OnlyTextsOfTheProgramAreTranslated) {
    qz::test::ScratchDir folder;
    qz::test::ScratchVariable state("QZ_CLIENT_DIR", folder.path());
    ASSERT_TRUE(qz::text::set_language(qz::text::Language::english));
    Stage stage([](Ui& ui) {
        label(ui, "Закрыть");
        label(ui, as_is("Закрыть"));
        label(ui, filled("{} минут", "Закрыть"));
        label(ui, of_service("Сеанс закрыт: Нет связи со службой"));
    });
    ASSERT_TRUE(qz::text::set_language(qz::text::Language::russian));
    const auto& items = stage.window.layers().front()->items;
    EXPECT_EQ(items[0].label, QStringLiteral("Close"));
    EXPECT_EQ(items[1].label, QStringLiteral("Закрыть"));
    EXPECT_EQ(items[2].label, QStringLiteral("Закрыть minutes"));
    EXPECT_EQ(items[3].label, QStringLiteral("Session closed: No connection to the service"));
}

TEST(Widgets, MenusOfFieldsFollowTheLanguageAtOnce) {
    qz::test::ScratchDir folder;
    qz::test::ScratchVariable state("QZ_CLIENT_DIR", folder.path());
    const std::pair<qz::text::Language, QString> cases[]{{qz::text::Language::english, QStringLiteral("Select All")},
                                                         {qz::text::Language::russian, QStringLiteral("Выделить всё")}};
    for (const auto& [language, words] : cases) {
        ASSERT_TRUE(qz::text::set_language(language));
        QLineEdit field;
        const std::unique_ptr<QMenu> menu(field.createStandardContextMenu());
        EXPECT_TRUE(menu->actions().back()->text().startsWith(words)) << words.toStdString();
    }
}

TEST(Widgets, AFieldShowsTheProgramsTextAndKeepsThePersons) {
    std::string text = "8080", code;
    TextFieldResponse last;
    Stage stage([&](Ui& ui) {
        const auto response = text_field(ui, text, {.name = "port", .limit = 6});
        if (response.submitted || response.left || response.changed) last = response;
        text_field(ui, code, {.name = "code", .secret = true});
    });
    stage.click("port");
    stage.key(Qt::Key_End);
    stage.type("123");
    EXPECT_EQ(text, "808012");
    EXPECT_TRUE(last.changed);
    text = "47220";
    stage.frames();
    stage.key(Qt::Key_End);
    stage.key(Qt::Key_Backspace);
    EXPECT_EQ(text, "4722");
    stage.key(Qt::Key_Home);
    stage.type("1");  // where the person left the cursor
    EXPECT_EQ(text, "14722");
    stage.key(Qt::Key_Return);
    EXPECT_TRUE(last.submitted);
    stage.click("code");
    EXPECT_TRUE(last.left);
    EXPECT_EQ(text, "14722");
}

TEST(Widgets, ADialogTakesTheKeysAndWhatOpenedItPressesNothing) {
    bool asking = false;
    int allowed = 0;
    Stage stage([&](Ui& ui) {
        asking |= button(ui, {.text = "Спросить"});
        if (asking && dialog(ui, {.name = "ask", .title = "Вопрос"}, [&] {
                if (button(ui, {.text = "Разрешить"})) ++allowed, asking = false;
            }))
            asking = false;
    });
    stage.key(Qt::Key_Tab);
    stage.key(Qt::Key_Return);
    EXPECT_TRUE(asking);
    EXPECT_FALSE(stage.item("Спросить").enabled);
    stage.key(Qt::Key_Return);
    EXPECT_TRUE(asking);
    stage.key(Qt::Key_Escape);
    EXPECT_FALSE(asking);
    EXPECT_FALSE(stage.shows("Разрешить"));

    stage.click("Спросить");
    stage.click({5, 700});
    EXPECT_FALSE(asking);
    stage.click("Спросить");
    stage.click("Разрешить");
    EXPECT_EQ(allowed, 1);
    EXPECT_FALSE(asking);
}

TEST(Widgets, ADropDownIsChosenFromByHandAndByKeys) {
    int chosen = 1;
    Stage stage([&](Ui& ui) {
        if (const auto now =
                drop_down(ui, {.name = "idle", .labels = {"Не завершать", "Всегда", "Никогда"}, .selected = chosen}))
            chosen = *now;
    });
    stage.click("idle");
    stage.click("Никогда");
    EXPECT_EQ(chosen, 2);
    EXPECT_FALSE(stage.shows("Всегда"));
    stage.click("idle");
    stage.key(Qt::Key_Up);
    stage.key(Qt::Key_Up);
    stage.key(Qt::Key_Return);
    EXPECT_EQ(chosen, 0);
    stage.click("idle");
    stage.key(Qt::Key_Escape);
    EXPECT_FALSE(stage.shows("Всегда"));
}

TEST(Widgets, TheStatusLineGoesAfterFiveSecondsOrAClick) {
    Status status;
    Stage stage([&](Ui& ui) { status.draw(ui); });
    status.set(stage.window, StatusKind::error, "Не удалось скопировать");
    stage.frames();
    EXPECT_TRUE(stage.shows("Не удалось скопировать"));
    stage.click("Не удалось скопировать");
    EXPECT_FALSE(stage.shows("Не удалось скопировать"));

    EXPECT_EQ(fade_progress(10, 15, 5), std::nullopt);
    const auto middle = fade_progress(10, 12, 5), end = fade_progress(10, 14.93, 5);
    ASSERT_TRUE(middle && end);
    EXPECT_EQ(middle->in, 1);
    EXPECT_EQ(middle->out, 1);
    EXPECT_NEAR(middle->until_out, 2.86, 1e-9);
    EXPECT_NEAR(end->out, 0.5, 1e-6);
}

TEST(Widgets, TheStatusLineLiesAboveWhatCanBePressed) {
    Status status;
    Stage stage([&](Ui& ui) {
        ui.space(600);
        for (const char* name : {"file", "send"}) (void)button(ui, {.text = "Отправить", .width = 480, .name = name});
        status.draw(ui);
    });
    status.set(stage.window, StatusKind::information, "Путь: прямой");
    stage.frames();
    const QPointF line = stage.middle("Путь: прямой");
    EXPECT_GT(line.y(), 500);
    EXPECT_LT(line.y(), stage.item("file").rect.top() - 10);
}

TEST(Widgets, NumbersAreGroupedAndZoomsChecked) {
    for (const auto& [number, shown] :
         {std::pair{"123456789", "123 456 789"}, {"123 456-789", "123 456 789"}, {"12345678", "12345678"}})
        EXPECT_EQ(group_number(number), shown);
    for (const auto& [wanted, scale] :
         {std::pair{"0.75", 0.75}, {" 3 ", 3.0}, {"0.7", 1.0}, {"3.5", 1.0}, {"abc", 1.0}, {"", 1.0}, {"2x", 1.0}}) {
        qputenv("QZ_UI_SCALE", wanted);
        EXPECT_EQ(ui_scale(), scale) << wanted;
    }
    qunsetenv("QZ_UI_SCALE");
}
