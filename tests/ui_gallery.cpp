// Every widget of the window, to look at.   qz-ui-gallery [system|light|dark] [page] [picture.png]
// With a picture's name it draws that and ends; QZ_UI_SCALE is the zoom.
#include <cstdio>
#include <cstdlib>

#include "ui/application.h"
#include "ui/bridge.h"
#include "ui/kit.h"

using namespace qz::ui;

namespace {

struct Gallery {
    std::string page = "buttons";
    bool on = true, asking = false;
    int mode = 1, minutes = 2;
    std::string password = "secret", chat, list = "123 456 789\n987 654 321";
    qz::text::Language language = qz::text::Language::russian;
    Status status;

    void draw(Ui& ui) {
        ui.painter().fillRect(ui.room(), palette().window_bg);
        bar(ui);
        if (asking) return ask(ui);
        screen(ui, page, [&] { ui.frame({.margin = {20, 16, 20, 0}, .height = ui.height()}, [&] { content(ui); }); });
        status.draw(ui);
    }

    void bar(Ui& ui) {
        ui.gap = 0;
        ui.frame({.fill = palette().surface, .radius = 0, .margin = {16, 8, 0, 9}}, [&] {
            ui.row([&] {
                ui.gap = 0;
                brand_logo(ui, 26);
                ui.spring();
                ui.gap = 4;
                if (top_bar_button(ui, "theme", dark_mode() ? Icon::moon : Icon::sun, "Тема"))
                    set_theme(dark_mode() ? Theme::light : Theme::dark);
                if (top_bar_button(ui, "settings", Icon::gear, "Настройки (Ctrl+,)", page == "rows"))
                    page = page == "rows" ? "buttons" : "rows";
                ui.space(4);
                ui.gap = 0;
                if (title_button(ui, TitleButton::minimize, 34)) ui.window.showMinimized();
                if (title_button(ui, TitleButton::close, 34)) QApplication::exit();
            });
        });
        separator(ui);
        ui.gap = 8;
    }

    void content(Ui& ui) {
        if (page == "buttons") buttons(ui);
        if (page == "rows") rows(ui);
        if (page == "fields") fields(ui);
        if (page == "labels") labels(ui);
        if (page == "icons") icons(ui);
        if (page == "chat") talk(ui);
        if (page == "dialog") asking = true, ui.window.repaint_after(0);
    }

    void buttons(Ui& ui) {
        using enum ButtonKind;
        const std::pair<ButtonKind, const char*> kinds[]{
            {primary, "Разрешить"},   {secondary, "Отмена"},         {quiet, "Подробнее"},
            {danger, "Завершить"},    {danger_outline, "Отклонить"}, {danger_soft, "Сбросить"},
            {neutral_soft, "Позже"},  {toggle, "Выбрано"},           {toggle_warning, "Ввод выключен"},
            {link, "Журналы сеансов"}};
        for (const auto& [kind, text] : kinds)
            ui.row([&] {
                const auto say = [&](bool pressed) {
                    if (pressed) status.info(ui, filled("Нажато: {}", text));
                };
                say(button(ui, {.text = text, .kind = kind, .on = true}));
                say(button(
                    ui, {.text = text, .kind = kind, .on = true, .icon = Icon::send, .height = 30, .name = "small"}));
                say(button(ui, {.text = text, .kind = kind, .enabled = false, .name = "off"}));
            });
        ui.row([&] {
            if (button(ui, {.icon = Icon::refresh, .hint = "Обновить"}))
                status.set(ui.window, StatusKind::error, "Не удалось скопировать адрес — повторите попытку",
                           "Повторить");
            copy_button(ui, {.copied = "123 456 789"}, status);
            ui.spring();
            if (button(ui, {.text = "Спросить"})) asking = true;
        });
        const double half = (ui.width() - ui.gap) / 2;
        ui.row([&] {
            (void)button(ui, {.text = "Только просмотр", .width = half});
            (void)button(ui, {.text = "Отклонить (42 с)", .kind = danger_outline, .width = half});
        });
    }

    void rows(Ui& ui) {
        ui.scroll({.name = "rows", .shade = palette().window_bg}, [&] {
            ui.gap = 12;
            ui.frame(panel_frame(), [&] {
                section_header(ui, Icon::gear, "Запуск", "Интеграция с системой");
                if (auto_update_row(ui, on, true)) on = !on;
                if (toggle_row(ui, {.title = "Показывать этот ПК в поиске сети", .on = !on})) on = !on;
                if (toggle_row(ui,
                               {.title = "Недоступно", .hint = "Нет связи со службой", .on = true, .enabled = false}))
                    on = !on;
            });
            ui.frame(panel_frame(), [&] {
                section_header(ui, Icon::shield, "Режим доступа");
                const char* modes[]{"Всегда спрашивать", "Спрашивать при открытом окне", "Вход только по паролю"};
                for (int index = 0; index < 3; ++index)
                    if (radio_row(ui, "Режим доступа", modes[index], mode == index, index < 2 || on)) mode = index;
                if (check_row(ui, "Мышь и клавиатура", on)) on = !on;
                ui.row([&] {
                    for (const char* right : {"Файлы", "Буфер обмена", "Звук"})
                        if (check_box(ui, right, on, right != std::string_view("Звук"))) on = !on;
                });
            });
            ui.frame(panel_frame(), [&] {
                section_header(ui, Icon::globe, "Проброс портов",
                               "Может ли специалист открывать TCP-соединения с этого ПК");
                if (const auto chosen = segmented_choice(
                        ui, {.name = "mode", .labels = {"Запрещён", "Этот ПК", "ПК и сеть"}, .selected = mode}))
                    mode = *chosen;
                (void)segmented_choice(
                    ui, {.name = "off", .labels = {"Запрещён", "Этот ПК"}, .selected = 0, .enabled = false});
                if (const auto chosen =
                        drop_down(ui, {.name = "idle",
                                       .labels = {"Не завершать", filled("{} минут", 10), filled("{} минут", 15),
                                                  filled("{} минут", 30), filled("{} минут", 60)},
                                       .selected = minutes}))
                    minutes = *chosen;
                if (const auto chosen = language_choice(ui, language)) language = *chosen;
            });
        });
    }

    void fields(Ui& ui) {
        ui.frame(panel_frame(), [&] {
            section_header(ui, Icon::lock, "Мастер-пароль");
            bool& shown = ui.keep<bool>("shown");
            if (text_field(ui, password,
                           {.name = "password",
                            .hint = "Пароль",
                            .secret = !shown,
                            .icon = Icon::lock,
                            .button = shown ? Icon::eye_off : Icon::eye,
                            .button_hint = "Показать"})
                    .button_clicked)
                shown = !shown;
            text_field(ui, password, {.name = "wrong", .hint = "Пароль", .error = true, .icon = Icon::key});
            text_field(ui, password, {.name = "off", .enabled = false});
            if (text_field(ui, chat, {.name = "chat", .hint = "Сообщение специалисту…", .limit = 400}).submitted) {
                status.info(ui, as_is(chat));
                chat.clear();
            }
            text_field(ui, list,
                       {.name = "list", .hint = "123 456 789\nили отпечаток устройства", .height = 92, .lines = true});
        });
        ui.scroll({.name = "fields", .height = 150, .shade = palette().window_bg}, [&] {
            for (int row = 0; row < 6; ++row)
                ui.part(std::to_string(row), [&] { text_field(ui, chat, {.name = "row", .hint = "В прокрутке"}); });
        });
    }

    void labels(Ui& ui) {
        ui.frame(panel_frame(), [&] {
            label(ui, "Номер этого ПК", caption());
            number_display(ui, "123456789");
            number_display(ui, "");
            own_number_line(ui, "123456789", status);
            label(ui, "Продиктуйте этот номер специалисту, чтобы он мог подключиться к вашему компьютеру и помочь.");
            label(ui, "Заметка в 13 точек", note());
            label(ui, "Маленькая заметка", small_note());
            selectable(ui, "Код сеанса: 7F3A-22C1 (можно скопировать)", note());
            heading(ui, Icon::shield, "Разрешить подключение?");
            title(ui, "Заголовок", palette().accent, "И то, что под ним");
            ui.row([&] {
                label(ui, "На связи");
                ui.spring();
                pill(ui, "Идёт запись", palette().danger, palette().danger_soft);
                pill(ui, "Ввод включён", palette().text_muted, palette().surface_sunken);
            });
            ui.row([&] {
                using enum Tone;
                for (const auto& [tone, text] : {std::pair{neutral, "Нет"},
                                                 {accent, "Ждёт"},
                                                 {warning, "Внимание"},
                                                 {danger, "Сбой"},
                                                 {success, "Готово"}})
                    status_chip(ui, text, tone);
            });
            progress_bar(ui, 0.4);
            warning_note(ui,
                         "Специалист сможет подключаться к адресам в сети этого ПК. Включайте, только если это нужно.");
            value_row(ui, {.name = "Версия", .value = "0.72a24", .separator = false});
            value_row(ui, {.name = "Отпечаток устройства",
                           .value = as_is("9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08"),
                           .selectable = true});
        });
        about_mascot(ui, [&] { about_header(ui, "Удалённая помощь"); });
    }

    void talk(Ui& ui) {
        if (const auto chosen = tab_bar(ui,
                                        {{Icon::gear, "Общие"},
                                         {Icon::lock, "Доступ"},
                                         {Icon::folder, "Файлы"},
                                         {Icon::globe, "Сеть"},
                                         {Icon::info, "О программе"}},
                                        mode))
            mode = *chosen;
        if (pressable(ui, {.name = "open-access", .label = "Подключение по IP", .hint = "Нужен пароль"}, panel_frame(),
                      [&] {
                          ui.row([&] {
                              icon(ui, Icon::globe, palette().accent_text);
                              label(ui, "Подключение по IP в локальной сети",
                                    {.font = {13}, .colour = palette().accent_text});
                          });
                      }))
            status.info(ui, "Готово");
        ui.frame(panel_frame(), [&] {
            label(ui, "Чат со специалистом", {.colour = palette().text_strong});
            ui.frame(
                {.fill = palette().surface_sunken, .border = palette().border, .radius = 6, .margin = {8, 8, 8, 8}},
                [&] {
                    ui.scroll({.name = "chat", .height = 300, .newest_last = true}, [&] {
                        for (const auto& [own, text] : {std::pair{false, "Здравствуйте! Что случилось?"},
                                                        {true, "Не печатает"},
                                                        {false,
                                                         "Сейчас посмотрим. Нажмите, пожалуйста, «Разрешить "
                                                         "управление», тогда я проверю очередь печати."},
                                                        {true, "Нажала"}})
                            ui.row([&] {
                                if (own) ui.spring();
                                ui.frame({.fill = own ? palette().accent_soft : palette().surface,
                                          .border = palette().border,
                                          .radius = 6,
                                          .margin = {12, 8, 12, 8},
                                          .width = 304,
                                          .narrow = true},
                                         [&] {
                                             ui.gap = 2;
                                             ui.row([&] {
                                                 label(ui, own ? "Вы" : "Специалист",
                                                       {.font = {11.5}, .colour = palette().accent_text});
                                                 label(ui, as_is("12:34"),
                                                       {.font = {11}, .colour = palette().text_muted});
                                             });
                                             label(ui, as_is(text), {.font = {13}});
                                         });
                            });
                    });
                });
            ui.row([&] {
                text_field(ui, chat,
                           {.name = "chat", .hint = "Сообщение специалисту…", .width = ui.width() - ui.gap - 40});
                (void)button(ui,
                             {.kind = ButtonKind::primary, .icon = Icon::send, .name = "send", .hint = "Отправить"});
            });
        });
    }

    void icons(Ui& ui) {
        const double side = ui.width() / 10;
        for (int row = 0; row < 6; ++row)
            ui.row([&] {
                ui.gap = 0;
                for (int column = 0; column < 10; ++column) {
                    const QRectF place = ui.take({side, side});
                    draw_icon(ui.painter(), QRectF(place.topLeft() + QPointF(8, 8), QSizeF(24, 24)),
                              Icon(row * 10 + column), palette().text_body);
                }
            });
        for (int row = 0; row < 4; ++row)
            ui.row([&] {
                for (int column = 0; column < 15; ++column)
                    draw_icon(ui.painter(), ui.take({16, 16}), Icon(row * 15 + column), palette().text_body);
            });
        ui.row([&] {
            draw_picture(ui.painter(), ui.take({128, 128}), Picture::logo);
            draw_picture(ui.painter(), ui.take({150, 128}), Picture::mascot);
        });
    }

    void ask(Ui& ui) {
        buttons(ui);
        if (dialog(ui, {.name = "ask", .title = "Разрешить подключение?"}, [&] {
                heading(ui, Icon::shield, "Разрешить подключение?");
                label(ui, "Специалист увидит экран этого ПК и сможет им управлять, пока вы не завершите сеанс.");
                text_field(ui, chat, {.name = "code", .hint = "Код", .limit = 6});
                ui.space(8);
                ui.row([&] {
                    if (button(ui, {.text = "Разрешить", .kind = ButtonKind::primary})) asking = false;
                    if (button(ui, {.text = "Отмена"})) asking = false;
                });
            }))
            asking = false;
        if (!asking) page = "buttons";
    }
};

}  // namespace

int main(int argc, char** argv) {
    QElapsedTimer clock;
    clock.start();
    Application app(argc, argv);
    const QStringList arguments = QApplication::arguments();
    Window window({480, 724}, ui_scale());
    open_theme({}, [&] { window.wake(); });
    if (arguments.value(1) == QStringLiteral("light")) set_theme(Theme::light);
    if (arguments.value(1) == QStringLiteral("dark")) set_theme(Theme::dark);
    Gallery gallery;
    if (arguments.size() > 2) gallery.page = arguments[2].toStdString();
    window.draw = [&](Ui& ui) { gallery.draw(ui); };
    open_bridge(window, {});
    window.show();
    window.activateWindow();
    std::printf("first picture after %lld ms\n", clock.elapsed());
    if (arguments.size() > 3)
        QTimer::singleShot(400, [&] {
            clock.restart();
            for (int frame = 0; frame < 400; ++frame) window.frame();
            std::printf("a frame takes %.1f ms\n", double(clock.elapsed()) / 400);
            QApplication::exit(window.grab().save(arguments[3]) ? 0 : 1);
        });
    return QApplication::exec();
}
