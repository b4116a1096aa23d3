/*
 * Runs screens, layers and single questions on a Stage, which draws frames and passes on clicks,
 * keys and typed text. A test changes the state as the service would, draws, acts like the person
 * and reads his wishes from view.done. After a change of state most steps need stage.frames(),
 * since clicks and shows() go by what was drawn. Waiting is played with advance_clock(), in both
 * directions, so that the results don't hang on the speed of the PC.
 */
#include <gmock/gmock.h>

#include <QClipboard>

#include "desktop/screens/addresses.h"
#include "desktop/screens/layers.h"
#include "desktop/screens/main_screen.h"
#include "desktop/screens/screens.h"
#include "proto/policy.h"
#include "support/scratch.h"
#include "support/stage.h"

using qz::test::Stage;
namespace qz::desktop {
namespace {

TEST(Screens, AddressesThatASpecialistReachesComeFirst) {
    EXPECT_THAT(likely_first({"172.20.1.1", "fe80::1", "169.254.3.4", "192.168.0.5", "172.32.0.1", "10.1.2.3"}),
                testing::ElementsAre("192.168.0.5", "10.1.2.3", "fe80::1", "172.32.0.1", "172.20.1.1", "169.254.3.4"));
}

// The button and the question are drawn in one frame, in this order, so a question can appear in
// the very frame whose key asked for it. `yes` counts, so an answer given twice would show.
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
    // Tab puts the focus on the button and Return presses it. That Return is still there when
    // confirmed() runs and must not be taken for a yes; only the next one is.
    stage.key(Qt::Key_Tab);
    stage.key(Qt::Key_Return);
    EXPECT_TRUE(asked);
    EXPECT_EQ(yes, 0);
    stage.key(Qt::Key_Return);
    EXPECT_FALSE(asked);
    EXPECT_EQ(yes, 1);
}

TEST_F(Question, AboutADangerNeedsMoreThanEnter) {
    // Set before the click, because the button copies question into asked.
    question.danger = true;
    stage.click("Спросить");
    stage.key(Qt::Key_Return);
    EXPECT_TRUE(asked);
    stage.click("confirm");
    EXPECT_EQ(yes, 1);
}

TEST_F(Question, IsTakenBackByEscapeWhateverElseIsPressed) {
    stage.click("Спросить");
    // Goes to the widget directly and not through stage.key(). Escape follows, and yes has to stay
    // 0 although Return came first.
    QTest::keyClick(stage.window.focusWidget(), Qt::Key_Return);
    stage.key(Qt::Key_Escape);
    EXPECT_FALSE(asked);
    stage.click("Спросить");
    // A click in the corner, outside the question, takes it back as Escape does.
    stage.click(QPointF(5, 5));
    EXPECT_FALSE(asked);
    EXPECT_EQ(yes, 0);
}

TEST(Layers, EverythingGivesWayToARequest) {
    WindowState state;
    // Three layers are wanted at once. The gate is on top until a request comes, and then none of
    // them is shown.
    View view{.master_gate = true, .access_reset = wanted_update("1"), .news = true};
    EXPECT_EQ(top_layer(state, view), Layer::master_gate);
    state.requests.push_back({.id = "s1"});
    EXPECT_FALSE(top_layer(state, view));
}

TEST(Layers, ALongQuestionScrollsAboveItsButtons) {
    std::string lines;
    // Sixty lines are more than either height can show. The confirm button must still have its
    // middle more than 40 above the lower edge, so it is the text that gives way.
    for (int line = 0; line < 60; ++line) lines += "Настройка\n";
    std::optional<Confirmation> asked =
        Confirmation{.title = "Импорт", .text = ui::as_is(lines), .confirm = "Применить"};
    Stage stage([&](ui::Ui& ui) { (void)confirmed(ui, "question", asked); });
    for (const int height : {724, 500}) {
        stage.window.setFixedSize(480, height);
        stage.frames();
        EXPECT_LT(stage.middle("confirm").y(), height - 40) << height;
    }
}

TEST(Layers, AnUpdateWaitsForRequestsAndSessions) {
    WindowState state;
    View view{.update = offered_update("0.73")};
    ASSERT_EQ(top_layer(state, view), Layer::update);
    // The layer is chosen anew in each frame, so a change of state or view takes effect at the
    // next one.
    Stage stage([&](ui::Ui& ui) {
        if (const auto layer = top_layer(state, view)) draw_layer(ui, *layer, state, view);
    });
    EXPECT_TRUE(
        stage.shows("Вышла версия 0.73. Установить сейчас? Окно перезапустится. Обновление возможно только "
                    "после завершения активных сеансов."));
    state.requests.push_back({.id = "s1"});
    EXPECT_FALSE(top_layer(state, view));
    state.requests.clear();
    // No frame is drawn between this and the click: the session begins while the offer is still on
    // the screen. The click then has to send nothing.
    state.sessions.push_back({.id = "s1"});
    stage.click("confirm");
    EXPECT_TRUE(view.done.sendings.empty());

    state.sessions.clear();
    // The offer is made again after the session. The same click now gives exactly one command.
    view.update = offered_update("0.73");
    stage.frames();
    stage.click("confirm");
    ASSERT_EQ(view.done.sendings.size(), 1u);
    EXPECT_TRUE(std::holds_alternative<command::UpdateApply>(view.done.sendings[0].command));
}

TEST(Layers, AnInstallationThatRunsCanNeitherBeLeftNorStartedAgain) {
    View view{.installation = {.registered = false, .asks = true}};
    Stage stage([&](ui::Ui& ui) {
        if (const auto layer = top_layer({}, view)) draw_layer(ui, *layer, {}, view);
    });
    stage.click("install");
    // exchange() also empties view.done, so the wish of this click can't be mistaken for a later
    // one.
    EXPECT_TRUE(std::exchange(view.done, {}).install);
    // While it runs there is neither a button to install nor one to cancel, and Escape leaves the
    // question where it is.
    view.installation.running = true;
    stage.frames();
    EXPECT_FALSE(stage.shows("Установить"));
    EXPECT_FALSE(stage.shows("Отмена"));
    stage.key(Qt::Key_Escape);
    EXPECT_TRUE(view.installation.asks);

    // After a failure the reason stays folded away until the chevron is clicked. Escape closes the
    // question now, but unfinished() remains true, which is what the idle screen looks at to offer
    // the installation again.
    view.installation.running = false;
    view.installation.failure = "нет места";
    stage.frames();
    EXPECT_FALSE(stage.shows("нет места"));
    stage.click("details-chevron");
    EXPECT_TRUE(stage.shows("нет места"));
    stage.key(Qt::Key_Escape);
    EXPECT_FALSE(view.installation.asks);
    EXPECT_TRUE(view.installation.unfinished());
}

// The window of a PC that is linked to its service, with nobody there yet. Tests fill state and
// view, which the stage draws by reference.
struct MainScreen : testing::Test {
    WindowState state{.linked = true, .number = "649373074"};
    View view;
    Stage stage{[this](ui::Ui& ui) { main_screen(ui, state, view); }};

    // Brings the code along with the request, so only the look of a second holds the buttons back.
    // Each request has the same number, which makes them calls of one caller as far as remembered
    // rights go.
    void ask(const char* id, const char* name) {
        state.requests.push_back({.id = id, .name = name, .number = "123456789", .declined_at = Clock::now() + 60s});
        state.check_codes[id] = {"412907", {}};
        stage.frames();
    }
    // A question takes a press once the person has looked at it for a second, however slow this PC is.
    void glance() {
        // Going back ten seconds makes up for slow frames: the second can't pass by itself before
        // the click that follows.
        advance_clock(-10s);
        stage.frames();
    }
    void look() {
        // After a glance() this leaves 11 - 10 = 1 s, just what was_looked_at() asks for, plus the
        // time that really went by.
        advance_clock(11s);
        stage.frames();
    }
    // What the shell would send; like the link, it takes the request from the list.
    std::optional<Answer> answer() {
        // Empties the whole of view.done, other wishes included. The request leaves the list only
        // if there was an answer, so a test can go on with the same card when there was none.
        const auto given = std::exchange(view.done, {}).answer;
        if (given) state.requests.erase(state.requests.begin());
        stage.frames();
        return given;
    }
    // Hides the let_in() of the screen inside this fixture; where that is meant, a test has to
    // write desktop::let_in().
    void let_in(std::uint32_t rights) {
        state.in_session_since = Clock::now() - 3600s;
        state.sessions.push_back({.id = "s1", .name = "Анна", .number = "123456789", .rights = rights});
        stage.frames();
    }
};

TEST_F(MainScreen, GivesTheAnswerThatWasClicked) {
    constexpr struct {
        const char* button;
        bool allow;
        int level;
    } answers[]{{"allow", true, 0}, {"view-only", true, 1}, {"deny", false, 0}};
    // The same id asks three times, each time after the last request was answered and removed.
    // Every one needs a look of its own.
    for (const auto& expected : answers) {
        ask("s1", "Анна");
        look();
        stage.click(expected.button);
        const auto given = answer();
        ASSERT_TRUE(given) << expected.button;
        const auto& level = std::get<command::ConsentAnswer>(*given);
        EXPECT_EQ(level.allow, expected.allow) << expected.button;
        EXPECT_EQ(level.level, expected.level) << expected.button;
    }
    ask("s1", "Анна");
    look();
    EXPECT_TRUE(stage.shows("Разрешить управление"));
    // The first click takes files away and the second sets no_sound, so the choice isn't the usual
    // one and the answer becomes a mask. The usual rights with no_sound are 8207; without the 4
    // for files that leaves 8203.
    stage.click("Файлы");
    stage.click("Звук");
    EXPECT_FALSE(stage.shows("Разрешить управление"));
    stage.click("Разрешить выбранное");
    EXPECT_EQ(std::get<command::ConsentMask>(answer().value()).mask, 8203u);
}

TEST_F(MainScreen, LetsNobodyInByAccident) {
    ask("s1", "Анна");
    look();
    // Tab moves the focus to a button, so the second Return and Enter would press it if they
    // counted as an answer.
    for (const auto key : {Qt::Key_Return, Qt::Key_Tab, Qt::Key_Return, Qt::Key_Enter}) stage.key(key);
    EXPECT_FALSE(answer());

    // Without the link neither a click nor Escape answers, however long the person has looked.
    state.linked = false;
    stage.frames();
    stage.click("allow");
    look();
    stage.key(Qt::Key_Escape);
    EXPECT_FALSE(answer());
    state.linked = true;
    stage.frames();

    ask("s2", "Борис");
    EXPECT_TRUE(stage.shows("Входящий запрос · ждут ещё 1"));
    stage.click("allow");
    // answer() removes the first request and draws, so the card of the second stands where the
    // first was. The clicks below come within its first second.
    ASSERT_TRUE(answer());
    EXPECT_TRUE(stage.shows("«Борис»"));
    glance();
    for (const char* button : {"allow", "view-only", "deny"}) stage.click(button);  // meant for the first card
    EXPECT_FALSE(answer());

    // Nor does it count when it wasn't seen.
    stage.window.hide();
    // Eleven seconds pass while the window is hidden. They must not count, so the click after it
    // is shown again is still too early.
    look();
    stage.window.show();
    stage.frames();
    glance();
    stage.click("allow");
    EXPECT_FALSE(answer());
    look();
    stage.click("allow");
    EXPECT_TRUE(answer());
}

TEST_F(MainScreen, LetsSomebodyInHoweverOftenThePersonPresses) {
    for (const char* id : {"s1", "s2"}) {  // he calls again
        ask(id, "Анна");
        EXPECT_FALSE(stage.shows("Это уже другой запрос"));
        int presses = 0;
        // Presses come every 300 ms. The same specialist follows nobody, so they don't renew the
        // wait, and the fourth at 1.2 s is past the one second. For another specialist it would
        // take up to three.
        for (; presses < 9 && !view.done.answer; ++presses) {
            advance_clock(300ms);
            stage.click("allow");
        }
        EXPECT_LE(presses, 4);
        EXPECT_EQ(std::get<command::ConsentAnswer>(answer().value()).request, id);
    }
}

TEST_F(MainScreen, HoldsBackPressesMeantForWhoHasHungUpButNotForLong) {
    ask("s1", "Анна");
    ask("s2", "Борис");
    look();
    // The first caller hangs up without an answer, and the second takes his place while the person
    // may be about to press.
    state.requests.erase(state.requests.begin());
    stage.frames();
    EXPECT_TRUE(stage.shows("Это уже другой запрос"));
    // Each press comes 600 ms after the last and renews the second, so none is taken. After 1.8 s
    // another 1.2 s make three, where the wait ends in spite of them.
    for (int press = 0; press < 3; ++press) {  // on and on
        advance_clock(600ms);
        stage.click("allow");
        EXPECT_FALSE(view.done.answer);
    }
    advance_clock(1200ms);
    stage.frames();
    stage.click("allow");
    EXPECT_EQ(std::get<command::ConsentAnswer>(answer().value()).request, "s2");
}

TEST_F(MainScreen, ShowsTheCodeOfWhoComesByPassword) {
    // No request and no session belongs to this code, so the idle screen shows it. It lasts past
    // the first 11 s and is gone after 71, as its time was 60.
    state.check_codes["s1"] = {"412907", Clock::now() + 60s};
    stage.frames();
    EXPECT_TRUE(stage.shows("412 907"));
    look();
    EXPECT_TRUE(stage.shows("412 907"));
    advance_clock(60s);
    stage.frames();
    EXPECT_FALSE(stage.shows("412 907"));
}

TEST_F(MainScreen, TakesNoKeysThatAreTypedOnForAnotherProgram) {
    ask("s1", "Анна");
    look();
    stage.key(Qt::Key_A);
    // Back by ten seconds, so that Escape falls within a second of the letter even on a slow PC.
    // It is used up and declines nothing.
    advance_clock(-10s);
    stage.key(Qt::Key_Escape);
    EXPECT_FALSE(answer());
    look();
    stage.key(Qt::Key_Escape);
    EXPECT_FALSE(std::get<command::ConsentAnswer>(answer().value()).allow);

    ask("s2", "Анна");
    look();
    // The focus stays on the allowing button after Tab. Space right after a letter is held back,
    // and the same Space after a pause presses it, with no second Tab.
    stage.key(Qt::Key_Tab);
    for (const auto key : {Qt::Key_B, Qt::Key_Space}) stage.key(key);
    EXPECT_FALSE(answer());
    look();
    stage.key(Qt::Key_Space);
    EXPECT_TRUE(std::get<command::ConsentAnswer>(answer().value()).allow) << "one Tab is enough";
}

TEST_F(MainScreen, AllowsCommandsOnlyToWhoAskedBeforeThePersonsEyes) {
    let_in(3);
    state.terminal = {.session = "s1", .request = {7}};
    stage.frames();
    // A question about commands needs its second too. The look below is long enough for the first
    // question, but then another session's takes its place and has to be looked at anew.
    glance();
    stage.click("terminal-allow");
    EXPECT_FALSE(view.done.terminal_answer);  // it has just come
    look();
    state.sessions.push_back({.id = "s2", .name = "Борис", .rights = 3});
    state.terminal = {.session = "s2", .request = {8}};
    stage.frames();
    glance();
    stage.click("terminal-allow");
    EXPECT_FALSE(view.done.terminal_answer);  // meant for the first one
    look();
    stage.click("terminal-allow");
    EXPECT_TRUE(view.done.terminal_answer->allow);

    // The answer alone doesn't change what is shown: the line about commands appears with the
    // right in the session, which the service grants.
    state.terminal.reset();
    EXPECT_FALSE(stage.shows("Команды разрешены"));
    state.sessions[0].rights |= proto::policy::terminal;
    stage.frames();
    EXPECT_TRUE(stage.shows("Команды разрешены"));
}

TEST_F(MainScreen, ShowsAQuestionAboutCommandsFromItsTop) {
    let_in(7);
    stage.window.setFixedSize(440, 290);
    stage.frames();
    // Scrolls to the end first. The question must bring the page back to its top, and the title
    // counts as seen in full only if no part of it is cut off.
    stage.key(Qt::Key_End);
    state.terminal = {.session = "s1", .request = {7}};
    stage.frames();
    const auto& title = stage.item("Управление без открытия экрана");
    EXPECT_EQ(title.visible, title.rect);
}

TEST_F(MainScreen, ShowsTheCodeThatTheServiceGaveAndNoOther) {
    // The name carries digits that pretend to be a code. What is shown as the code has to come
    // from check_codes.
    ask("s1", "Анна код сверки 111111");
    EXPECT_TRUE(stage.shows("412 907"));
    // An entry without digits differs from no entry: the first says that there is no code to
    // compare, the second that it may still come.
    state.check_codes["s1"] = {};
    stage.frames();
    EXPECT_TRUE(stage.shows("Не защищено от подмены: кода сверки нет"));
    state.check_codes.clear();
    // While the code is awaited both allowing buttons are disabled, although the look was long
    // enough. Once that time is over the person may answer, and the text says when to compare.
    state.requests[0].code_awaited_until = Clock::now() + 30s;
    look();
    EXPECT_TRUE(stage.shows("вычисление ключей…"));
    for (const char* button : {"allow", "view-only"}) stage.click(button);
    EXPECT_FALSE(answer()) << "it may still come";
    state.requests[0].code_awaited_until = {};
    stage.frames();
    EXPECT_TRUE(stage.shows("Код появится после соединения — сверьте его тогда"));
    stage.click("allow");
    EXPECT_TRUE(answer());
}

TEST_F(MainScreen, KeepsWhatThePersonChoseForWhoCallsAgain) {
    ask("s1", "Анна");
    look();
    stage.click("Звук");
    // The first call ends without an answer. The choice is kept by number, so the next id from the
    // same number finds the sound still off.
    state.requests.clear();
    ask("s2", "Анна");
    look();
    // Asks the function directly, without a click on the card: the usual rights plus no_sound give
    // 8207.
    EXPECT_EQ(std::get<command::ConsentMask>(desktop::let_in(state.requests[0], view)).mask, 8207u)
        << "also when the answer comes from the tray";
    stage.click("view-only");
    EXPECT_EQ(std::get<command::ConsentMask>(answer().value()).mask,
              std::uint32_t(proto::policy::view | proto::policy::no_sound));
    // A different number has no entry yet, so the card starts from the usual rights.
    state.requests.push_back({.id = "s3", .number = "987654321"});
    state.check_codes["s3"] = {"111111", {}};
    stage.frames();
    look();
    EXPECT_TRUE(stage.shows("Разрешить управление")) << "nothing was chosen for this one";
}

TEST_F(MainScreen, TellsWhatTheSpecialistMayDo) {
    let_in(1);
    EXPECT_TRUE(stage.shows("Специалист просматривает экран"));
    EXPECT_TRUE(stage.shows("Нужно управление? Завершите сеанс и разрешите его, когда специалист подключится снова"));
    EXPECT_TRUE(stage.shows("Не защищено от подмены")) << "there is no code yet";
    state.check_codes["s1"] = {"412907", Clock::now() + 60s};
    stage.frames();
    EXPECT_TRUE(stage.shows("Сверьте код со специалистом"));
    EXPECT_FALSE(stage.shows("Не защищено от подмены"));
    // Empty digits bring the warning back, just as no entry did.
    state.check_codes["s1"] = {};
    // With 4 alone the session is about files, and the headline says so instead of speaking of the
    // screen.
    state.sessions.front().rights = 4;
    stage.frames();
    EXPECT_TRUE(stage.shows("Не защищено от подмены"));
    EXPECT_TRUE(stage.shows("Специалист передаёт файл"));
    state.sessions.front().rights = 1;
    state.in_session_since = Clock::now() - 3600s;
    stage.frames();
    EXPECT_TRUE(stage.shows("Сеанс · 1:00:00"));
    // The second session may control and the first only watches. The headline names the stronger
    // right and counts both.
    state.sessions.push_back({.id = "s2", .rights = 3});
    stage.frames();
    EXPECT_TRUE(stage.shows("Специалист управляет экраном · всего 2"));
    // A reason why the screen can't be seen takes the place of the headline, which would be untrue
    // then.
    state.unseen = "Специалист не видит экран: рабочий стол работает на Wayland";
    stage.frames();
    EXPECT_TRUE(stage.shows(state.unseen.c_str()));
    EXPECT_FALSE(stage.shows("Специалист управляет экраном · всего 2"));
    // The name stands between Unicode isolates, so one written from right to left can't reorder
    // the number beside it.
    EXPECT_TRUE(stage.shows("123 456 789 · \u2068«Анна»\u2069"));
    // One press gives two commands, as many as there are sessions.
    for (const auto key : {Qt::Key_Tab, Qt::Key_Space}) stage.key(key);
    EXPECT_EQ(view.done.sendings.size(), 2u);
}

TEST_F(MainScreen, KeepsAMessageThatCouldNotBeSent) {
    let_in(1);
    stage.window.focus(stage.item("chat").id);
    // Spaces alone are no message, so Return sends nothing.
    stage.type("  ");
    stage.key(Qt::Key_Return);
    EXPECT_TRUE(view.done.sendings.empty());
    stage.type("ok");
    stage.key(Qt::Key_Return);
    ASSERT_EQ(view.done.sendings.size(), 1u);
    stage.click("send");
    ASSERT_EQ(view.done.sendings.size(), 1u) << "it is on its way";
    // Plays the service: adds a wish with its outcome and ties the last sending to it. The tie is
    // counted from one, as it is the size after push_back(), so the first wish is number 1.
    const auto answer = [&](Outcome outcome) {
        state.wishes.push_back({.command = 0, .outcome = outcome});
        *view.done.sendings.back().wish = state.wishes.size();
        stage.frames();
    };
    // After a refusal the text is still in the field and a click sends it again. Once done, the
    // field is empty and the last click has nothing to send.
    answer(Outcome::refused);
    stage.click("send");
    ASSERT_EQ(view.done.sendings.size(), 2u);
    answer(Outcome::done);
    stage.click("send");
    EXPECT_EQ(view.done.sendings.size(), 2u);
}

TEST_F(MainScreen, LetsThePersonCopyWhatTheSpecialistWrites) {
    let_in(1);
    // Odd messages are "ok" and even ones the command, so a copy that took in neighbouring lines
    // would differ from the expected text.
    for (std::uint64_t number = 1; number <= 400; ++number)
        state.chat.push_back({.session = "s1", .text = number % 2 ? "ok" : "apt install mc", .number = number});
    stage.frames();
    EXPECT_LT(stage.window.edits.size(), 20u) << "only those in sight";
    const auto& items = stage.window.layers().front()->items;
    // Looks for a line that is shown in full, as its middle is clicked. Ctrl+A then selects within
    // that line only.
    const auto line = std::ranges::find_if(items, [](const ui::Item& item) {
        return item.edit && item.visible == item.rect && item.label == QStringLiteral("apt install mc");
    });
    ASSERT_NE(line, items.end());
    stage.click(line->rect.center());
    stage.key(Qt::Key_A, Qt::ControlModifier);
    stage.key(Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), QStringLiteral("apt install mc"));
}

TEST_F(MainScreen, SendsFilesOfUpTo700000Bytes) {
    // 5 is watching plus files.
    let_in(5);
    const test::ScratchDir folder;
    // These variables name the file to send, so the click needs no dialog.
    const test::ScratchVariable qa("QZ_QA_MODE", "1"), file("QZ_UI_FILE", (folder / "file").native());
    constexpr struct {
        int size;  // -1: there is none
        const char* status;
    } files[]{{-1, "Не удалось прочитать файл — проверьте, что он доступен, и отправьте снова"},
              {0, "Файл пустой или больше 700 КБ — выберите другой файл"},
              {700'001, "Файл пустой или больше 700 КБ — выберите другой файл"},
              {700'000, nullptr}};
    // The order matters. The first case needs the file not to exist yet, and only the last one is
    // sent, so a single sending is left to check. The limit itself still passes; one byte more
    // doesn't.
    for (const auto& [size, status] : files) {
        if (size >= 0) test::write_text(folder / "file", std::string(size, 'f'));
        view.status = {};
        stage.click("file");
        // The outcome may take some frames to arrive, so they are drawn until there is a status or
        // a sending.
        EXPECT_TRUE(QTest::qWaitFor([&] {
            stage.frames();
            return !view.status.text().empty() || !view.done.sendings.empty();
        }));
        EXPECT_EQ(view.status.text().source(), status ? status : "");
    }
    ASSERT_EQ(view.done.sendings.size(), 1u);
    EXPECT_EQ(std::get<command::FileToSpecialist>(view.done.sendings[0].command).data.size(), 700'000u);
}

TEST_F(MainScreen, SendsEveryFileThatIsDroppedOnIt) {
    let_in(5);
    const test::ScratchDir folder;
    // Both are dropped before the next frame, so the second must neither replace the first nor
    // overtake it.
    for (const char* name : {"a", "b"}) {
        test::write_text(folder / name, name);
        stage.window.drop(folder / name);
    }
    EXPECT_TRUE(QTest::qWaitFor([&] {
        stage.frames();
        return view.done.sendings.size() == 2;
    }));
    EXPECT_EQ(std::get<command::FileToSpecialist>(view.done.sendings[1].command).name, "b");
}

TEST_F(MainScreen, KeepsFilesOfOneSessionFromTheNextSpecialist) {
    let_in(5);
    const test::ScratchDir folder;
    const auto drop = [&](const char* name) {
        test::write_text(folder / name, name);
        stage.window.drop(folder / name);
    };
    const auto is_sent = [&](std::string_view name) {
        return std::ranges::any_of(view.done.sendings, [&](const Sending& sending) {
            return std::get<command::FileToSpecialist>(sending.command).name == name;
        });
    };
    drop("first");
    drop("second");
    // One frame lets the sending begin. Then a new start of the session stands for the next
    // specialist. What still waited from before must not reach him, while what is dropped from now
    // on must. The first file isn't checked, as it may have gone already.
    stage.window.frame();
    state.in_session_since = Clock::now();
    drop("third");
    EXPECT_TRUE(QTest::qWaitFor([&] {
        stage.frames();
        return is_sent("third");
    }));
    EXPECT_FALSE(is_sent("second"));
}

TEST_F(MainScreen, LeadsToTheJournalsAndNotJustToTheirTab) {
    stage.click("Открыть журналы сеансов");
    // A second stage draws the settings from the same view, so it finds what the click left there.
    // The button must be in sight in full, which means that the page has scrolled to it.
    Stage settings{[this](ui::Ui& ui) { settings_screen(ui, state, view); }};
    const auto& button = settings.item("show-journals");
    EXPECT_EQ(button.visible, button.rect);
}

TEST_F(MainScreen, OffersNoFileToWhoOnlyWatches) {
    // 1 lacks the 4 for files, so there is nothing to send them with.
    let_in(1);
    EXPECT_FALSE(stage.shows("Отправить файл специалисту (до 700 КБ)"));
}

TEST_F(MainScreen, NamesOnlyWhatWorksWithoutAServer) {
    state.number = "123456789";
    state.server_online = false;
    // Without a server the number leads nowhere, so none of the cases may ask to pass it on. An
    // address helps only if the PC listens, and even then a password has to be set.
    const struct {
        bool listening, password;
        const char* text;
    } cases[]{
        {false, true, "Подключиться к этому ПК можно будет, когда появится связь с сервером"},
        {true, false, "По номеру сейчас не подключиться. Чтобы специалист вошёл по адресу, задайте пароль доступа"},
        {true, true, "По номеру сейчас не подключиться. Назовите специалисту адрес, который стоит ниже"}};
    state.lan_addresses = {"192.168.0.5"};
    for (const auto& [listening, password, text] : cases) {
        state.listening = listening;
        state.password_set = password;
        stage.frames();
        EXPECT_TRUE(stage.shows(text)) << text;
        EXPECT_FALSE(stage.shows("Назовите этот номер специалисту"));
    }
}

// On the lowest screens that people have, in points.
TEST_F(MainScreen, KeepsItsButtonsInSightOnLowScreens) {
    // Both are needed: the item isn't cut off by its scroll area, and its middle lies above the
    // lower edge of the window.
    const auto in_sight = [&](const char* name) {
        const auto& item = stage.item(name);
        return item.visible == item.rect && stage.middle(name).y() < stage.window.height();
    };
    ask("s1", "Анна");
    // Lower than the 440 at which the card leaves out its caption; the question scrolls and the
    // three buttons keep their place.
    stage.window.setFixedSize(480, 380);
    stage.frames();
    for (const char* name : {"allow", "view-only", "deny"}) EXPECT_TRUE(in_sight(name)) << name;
    state.requests.clear();
    stage.window.setFixedSize(480, 500);
    let_in(7);
    for (const char* name : {"end", "chat", "send"}) EXPECT_TRUE(in_sight(name)) << name;
    state.sessions.clear();
    stage.frames();
    // The idle page may be longer than the window, but its last entry has to be within reach of
    // End.
    EXPECT_FALSE(in_sight("Открыть диагностику"));
    stage.key(Qt::Key_End);
    EXPECT_TRUE(in_sight("Открыть диагностику"));
}

TEST_F(MainScreen, CountsTheAddressesOfThisPc) {
    state.password_set = state.listening = true;
    // One address is shown itself, so the text counts one less. Russian has three forms: 2 takes
    // "адреса", 21 takes "адрес" like 1, and 12 takes "адресов" although it ends in 2.
    constexpr std::pair<int, const char*> counts[]{
        {3, "и ещё 2 адреса"}, {13, "и ещё 12 адресов"}, {22, "и ещё 21 адрес"}};
    for (const auto& [count, text] : counts) {
        state.lan_addresses = std::vector<std::string>(count, "192.168.0.5");
        stage.frames();
        EXPECT_TRUE(stage.shows(text)) << text;
    }
    EXPECT_TRUE(stage.shows("Укажите этот адрес в Q-Zandrel Admin; порт можно не писать."));
    // With a port set like this, the advice changes from leaving the port out to giving it along
    // with the address.
    state.listening_port = 47231;
    stage.frames();
    EXPECT_TRUE(stage.shows("Укажите этот адрес в Q-Zandrel Admin вместе с портом."));
}

}  // namespace
}  // namespace qz::desktop
