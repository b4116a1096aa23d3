#include "ui/ui.h"

#include <gmock/gmock.h>

#include <QFileDialog>
#include <QPlainTextEdit>
#include <thread>

#include "support/stage.h"
#include "ui/paint.h"

using namespace qz::ui;
using qz::test::Stage;

TEST(Ui, EverythingHasItsPlaceInTheFirstPicture) {
    Stage stage([](Ui& ui) {
        ui.row([&] {
            label(ui, "слева");
            ui.spring();
            (void)button(ui, {.text = "справа"});
        });
        ui.frame({.margin = {10, 10, 10, 10}, .height = 200}, [&] { ui.take({50, 230}); });
        label(ui, "под рамкой");
        ui.frame({.width = 100, .centred = true}, [&] { label(ui, "в середине"); });
    });
    EXPECT_EQ(stage.item("слева").rect.left(), 0);
    EXPECT_EQ(stage.item("справа").rect.right(), 480);
    EXPECT_NEAR(stage.item("слева").rect.center().y(), stage.item("справа").rect.center().y(), 0.5);
    EXPECT_EQ(stage.item("под рамкой").rect.top(), 40 + 8 + 250 + 8);
    EXPECT_NEAR(stage.item("в середине").rect.left(), 190 + 20, 1);
}

TEST(Ui, TextTakesTheRoomThatItIsDrawnIn) {
    const Text text = "Продиктуйте этот номер специалисту, чтобы он мог подключиться к вашему компьютеру и помочь.";
    Stage stage([&](Ui& ui) {
        for (double width = 300; width < 420; width += 7) {
            const QSizeF size = measure(ui, text.shown(), {}, width);
            EXPECT_EQ(measure(ui, text.shown(), {}, size.width()), size) << width;
        }
    });
}

TEST(Ui, AClickCountsOnceAndOnlyForWhatIsEnabledAndHit) {
    int pressed = 0, off = 0;
    Stage stage([&](Ui& ui) {
        pressed += button(ui, {.text = "Да"});
        off += button(ui, {.text = "Нет", .enabled = false});
        // What grows with a click makes the frame be drawn again.
        for (int row = 0; row < pressed; ++row) ui.row([&] { label(ui, "ещё"); });
    });
    stage.click("Да");
    EXPECT_EQ(pressed, 1);
    stage.mouse(QEvent::MouseButtonPress, stage.middle("Да"));
    stage.mouse(QEvent::MouseButtonRelease, stage.middle("Нет"));
    stage.click("Нет");
    EXPECT_EQ(pressed, 1);
    EXPECT_EQ(off, 0);
}

TEST(Ui, OnlyAWindowThatIsSeenMoves) {
    int pictures = 0;
    Stage stage([&](Ui& ui) {
        ++pictures;
        ui.window.repaint_after(0.01);
    });
    const auto moves = [&] { return QTest::qWaitFor([&, seen = pictures] { return pictures > seen + 2; }, 200); };
    EXPECT_TRUE(moves());
    for (const auto& [leave, come] :
         {std::pair(&QWidget::hide, &QWidget::show), {&QWidget::showMinimized, &QWidget::showNormal}}) {
        (stage.window.*leave)();
        stage.frames();
        EXPECT_FALSE(moves());
        (stage.window.*come)();
        EXPECT_TRUE(moves());
    }
}

TEST(Ui, ThingsOfOneNameAreStillTwo) {
    std::string removed;
    Stage stage([&](Ui& ui) {
        for (const char* row : {"a", "b", "c"})
            if (button(ui, {.text = "Удалить"})) removed += row;
    });
    stage.click({20, 40 + 8 + 20});
    EXPECT_EQ(removed, "b");
}

TEST(Ui, TheKeyboardReachesEverything) {
    std::string done, text;
    Stage stage([&](Ui& ui) {
        if (button(ui, {.text = "Первая"})) done += "1";
        text_field(ui, text, {.name = "field"});
        (void)button(ui, {.text = "Выключена", .enabled = false});
        if (toggle_row(ui, {.title = "Вторая"})) done += "2";
    });
    stage.key(Qt::Key_Tab);
    stage.key(Qt::Key_Space);
    stage.key(Qt::Key_Tab);
    stage.type("abc");
    stage.key(Qt::Key_Tab);
    stage.key(Qt::Key_Space);
    stage.key(Qt::Key_Tab);
    stage.key(Qt::Key_Return);
    EXPECT_EQ(done, "121");
    EXPECT_EQ(text, "abc");
}

TEST(Ui, TabGetsToAnswersFirstAndArrowsChoose) {
    int mode = 0, size = 0, yes = 0;
    Stage stage([&](Ui& ui) {
        (void)button(ui, {.text = "Настройки"});
        for (const int choice : {0, 1, 2})
            if (radio_row(ui, "Режим", as_is(std::to_string(choice)), mode == choice, choice != 1)) mode = choice;
        size = segmented_choice(ui, {.name = "size", .about = "Размер", .labels = {"S", "M"}, .selected = size})
                   .value_or(size);
        ui.first_by_tab([&] { yes += button(ui, {.text = "Да"}); });
    });
    stage.key(Qt::Key_Tab);
    stage.key(Qt::Key_Space);
    EXPECT_EQ(yes, 1);
    for (int stop = 0; stop < 2; ++stop) stage.key(Qt::Key_Tab);
    for (const auto& [key, chosen] : {std::pair(Qt::Key_Down, 2), {Qt::Key_Right, 0}, {Qt::Key_Up, 2}}) {
        stage.key(key);
        EXPECT_EQ(mode, chosen);
    }
    EXPECT_EQ(size, 0);
    stage.key(Qt::Key_Tab);
    stage.key(Qt::Key_Right);
    EXPECT_EQ(size, 1);
}

TEST(Ui, ScrollsToWhatHasTheKeyboardAndStaysAtTheNewest) {
    int lines = 30;
    Stage stage([&](Ui& ui) {
        ui.scroll({.name = "list", .height = 200}, [&] {
            for (int row = 0; row < 20; ++row) (void)button(ui, {.text = as_is("row " + std::to_string(row))});
        });
        ui.scroll({.name = "chat", .height = 200, .newest_last = true}, [&] {
            for (int line = 0; line < lines; ++line) label(ui, as_is("line " + std::to_string(line)));
        });
    });
    EXPECT_TRUE(stage.item("row 9").visible.isEmpty());
    for (int row = 0; row < 10; ++row) stage.key(Qt::Key_Tab);
    EXPECT_EQ(stage.item("row 9").visible, stage.item("row 9").rect);

    EXPECT_FALSE(stage.item("line 29").visible.isEmpty());
    lines = 40;
    stage.frames();
    EXPECT_FALSE(stage.item("line 39").visible.isEmpty());
}

TEST(Ui, KeysScrollWhatIsReadAndButtonsStayBelow) {
    Stage stage([&](Ui& ui) {
        const auto lines = [&] {
            for (int line = 0; line < 60; ++line) label(ui, as_is("line " + std::to_string(line)));
        };
        ui.scroll({.name = "text"}, lines, [&] { (void)button(ui, {.text = "Принять"}); });
    });
    const auto button = stage.item("Принять").rect;
    EXPECT_EQ(button.bottom(), 724);
    stage.key(Qt::Key_End);
    EXPECT_FALSE(stage.item("line 59").visible.isEmpty());
    EXPECT_EQ(stage.item("Принять").rect, button);
    stage.key(Qt::Key_Home);
    stage.key(Qt::Key_PageDown);
    EXPECT_TRUE(stage.item("line 0").visible.isEmpty());
    EXPECT_FALSE(stage.item("line 30").visible.isEmpty());
}

TEST(Ui, TheWheelLeavesTextsWhereTheyAre) {
    const std::string digits(64, 'f');
    Stage stage([&](Ui& ui) { value_row(ui, {.name = "SHA-256", .value = as_is(digits), .selectable = true}); });
    auto* text = stage.window.findChild<QPlainTextEdit*>();
    ASSERT_TRUE(text);
    const int shown = text->cursorForPosition({0, 0}).position();
    QWheelEvent wheel({5, 5}, text->viewport()->mapToGlobal(QPointF(5, 5)), {}, {0, -240}, {}, {}, Qt::NoScrollPhase,
                      false);
    QApplication::sendEvent(text->viewport(), &wheel);
    EXPECT_EQ(text->cursorForPosition({0, 0}).position(), shown);
}

TEST(Ui, RemembersThingsOfOneNameApart) {
    Stage stage([](Ui& ui) {
        std::string& text = ui.keep<std::string>("list", "kept");
        ui.scroll({.name = "list", .height = 50}, [&] { ui.take({10, 100}); });
        EXPECT_EQ(text, "kept");
    });
}

TEST(Ui, NothingRunsWhileNothingHappens) {
    Stage stage([](Ui& ui) {
        std::string text;
        screen(ui, "main", [&] { text_field(ui, text, {.name = "field"}); });
        (void)toggle_row(ui, {.title = "Звук", .on = true});
    });
    const auto rests = [&] {
        const auto before = stage.window.frame_number;
        QTest::qWait(200);
        return stage.window.frame_number == before;
    };
    EXPECT_TRUE(QTest::qWaitFor(rests));

    const auto before = stage.window.frame_number;
    std::jthread([&] { stage.window.wake(); }).join();
    EXPECT_TRUE(QTest::qWaitFor([&] { return stage.window.frame_number == before + 1; }));
}

TEST(Ui, TheWindowGoesOnBesideAFileDialog) {
    std::string chosen;
    Stage stage([&](Ui& ui) {
        if (button(ui, {.text = "Выбрать файл"})) pick_file(ui, [&](const std::string& path) { chosen = path; });
        if (button(ui, {.text = "Разрешить"})) chosen = "allowed";
    });
    const auto dialog = [] {
        for (QWidget* widget : QApplication::topLevelWidgets())
            if (auto* found = qobject_cast<QFileDialog*>(widget); found && found->isVisible()) return found;
        return static_cast<QFileDialog*>(nullptr);
    };
    stage.click("Выбрать файл");
    ASSERT_TRUE(dialog());
    EXPECT_TRUE(stage.window.file_dialog);
    stage.click("Разрешить");
    EXPECT_EQ(chosen, "allowed");
    Q_EMIT dialog()->fileSelected(QStringLiteral("/tmp/отчёт.txt"));
    EXPECT_EQ(chosen, "/tmp/отчёт.txt");
    dialog()->close();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !stage.window.file_dialog; }));
}

TEST(Ui, ScreenReadersFindAndPressWhatIsShown) {
    int pressed = 0;
    Stage stage([&](Ui& ui) {
        label(ui, "Номер этого ПК");
        pressed += button(ui, {.icon = Icon::copy, .name = "copy", .hint = "Копировать"});
        (void)check_row(ui, "Файлы", true, false);
    });
    QAccessibleInterface* all = QAccessible::queryAccessibleInterface(stage.window.layers().front());
    ASSERT_EQ(all->childCount(), 3);
    EXPECT_EQ(all->child(0)->text(QAccessible::Name), QStringLiteral("Номер этого ПК"));
    EXPECT_EQ(all->child(1)->text(QAccessible::Name), QStringLiteral("Копировать"));
    all->child(1)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    stage.frames();
    EXPECT_EQ(pressed, 1);
    EXPECT_EQ(all->child(2)->role(), QAccessible::CheckBox);
    EXPECT_TRUE(all->child(2)->state().checked && all->child(2)->state().disabled);
    stage.window.alert(QStringLiteral("Анна хочет подключиться"));
    stage.frames();
    ASSERT_EQ(all->childCount(), 4);
    EXPECT_EQ(all->child(3)->role(), QAccessible::Notification);
    EXPECT_EQ(all->child(3)->text(QAccessible::Name), QStringLiteral("Анна хочет подключиться"));
}
