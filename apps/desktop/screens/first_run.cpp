#include "desktop/screens/first_run.h"

#include <fmt/format.h>

#include "base/control_server.h"
#include "base/text.h"
#include "desktop/profile/folder.h"
#include "desktop/screens/addresses.h"
#include "desktop/screens/long_texts.h"
#include "desktop/screens/screens.h"
#include "desktop/screens/settings.h"
#include "desktop/screens/specialist.h"
#include "platform/files.h"

namespace qz::desktop {
namespace {

using namespace ui;

constexpr std::string_view accepted = "license.accepted", set_up = "wizard.done";
constexpr int steps = 3;

// When it can't be kept, the person is asked again at the next start.
void keep(std::string_view name, std::string_view content) {
    (void)platform::replace_plain_file(own_file(name), content);
}

Screen after_agreement() {
    std::error_code ignored;
    return std::filesystem::exists(own_file(set_up), ignored) ? Screen::main : Screen::first_steps;
}

// ---- Steps

void theme_step(Ui& ui) {
    card(ui, Icon::theme, "Тема оформления", "Как будут выглядеть окна программы", [&] {
        constexpr std::pair<const char*, Theme> themes[]{
            {"Как в системе", Theme::system}, {"Светлая", Theme::light}, {"Тёмная", Theme::dark}};
        for (const auto& [name, choice] : themes)
            if (radio_row(ui, "Тема оформления", name, theme() == choice)) set_theme(choice);
    });
}

bool has_server_files() {
    const auto size = [](const char* name) {
        std::error_code error;
        const auto bytes = std::filesystem::file_size(platform::default_state_dir() / name, error);
        return error ? 0 : bytes;
    };
    return size("control.cert.der") > 0 && size("server.ed25519.pub") == 32;
}

void check_line(Ui& ui, const Text& name, const Text& value, Tone tone) {
    ui.row([&] {
        label(ui, name);
        ui.spring();
        status_chip(ui, value, tone);
    });
}

void fact_line(Ui& ui, const Text& name, const std::string& value) {
    separator(ui);
    ui.row([&] {
        label(ui, name);
        ui.spring();
        label(ui, as_is(value), {.font = {13, Weight::medium}, .colour = palette().text_strong});
    });
}

void advice(Ui& ui, const WindowState& state, const View& view, bool server_files) {
    if (!server_files)
        warning_note(ui,
                     "Для подключения через сервер нужны файлы сертификатов. По IP в локальной сети можно подключиться "
                     "с паролем доступа.");
    if (!view.installation.registered)
        label(ui, "Q-Zandrel не установлен на этот ПК. Установить его можно на главном экране.", note());
    else if (!state.linked)
        label(ui, of_service(state.link_text), note());
    else if (!state.server_online)
        label(ui,
              state.password_set
                  ? "Без сервера можно войти по IP в локальной сети с паролем доступа. Запрос «Разрешить» при этом не "
                    "показывается, ограничения доступа действуют."
                  : "Без сервера можно войти по IP в локальной сети. Для этого нужен пароль доступа: он задаётся в "
                    "настройках, на вкладке «Доступ».",
              note());
}

void check_step(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::pulse, "Проверки", "Служба, сертификаты, локальная сеть и сервер", [&] {
        ui.window.repaint_after(0.5);  // nobody tells of the files
        const bool server_files = has_server_files(), online = state.linked && state.server_online;
        check_line(ui, "Связь со службой", state.linked ? "работает" : "ожидание ответа",
                   state.linked ? Tone::success : Tone::warning);
        separator(ui);
        check_line(ui, "Сертификаты сервера", server_files ? "на месте" : "не найдены",
                   server_files ? Tone::success : Tone::danger);
        separator(ui);
        if (state.linked)
            check_line(ui, "Порт приёма по IP",
                       filled("UDP {} {}", state.listening_port, text::tr(state.listening ? "свободен" : "занят")),
                       state.listening ? Tone::success : Tone::danger);
        else
            check_line(ui, "Порт приёма по IP", "ожидание ответа", Tone::warning);
        separator(ui);
        check_line(ui, "Связь с сервером", online ? "на связи" : "недоступен", online ? Tone::success : Tone::danger);
        fact_line(ui, "Сервер входа", built_in_control_server().address);
        for (const std::string& address : likely_first(state.lan_addresses))
            fact_line(ui, "Адрес этого ПК", fmt::format("{}:{}", address, state.listening_port));
        advice(ui, state, view, server_files);
        if (button(ui, {.text = "Проверить", .icon = Icon::refresh, .height = 32, .name = "check-again"})) {
            view.done.look_at_service = true;
            view.status.info(ui, "Проверяю связь со службой…");
        }
    });
}

struct Summary {
    const char *title, *text;
};
Summary summary_of(const WindowState& state, bool has_number) {
    if (!state.linked)
        return {"Q-Zandrel пока не готов к подключению",
                "Откройте главный экран: если приложение ещё не установлено, нажмите «Установить». Если установка "
                "завершилась с ошибкой, откройте её результат и технические подробности."};
    if (!state.server_online)
        return {"Ожидаем связь с сервером",
                "Подключение по номеру пока недоступно. На главном экране показаны состояние связи и условия "
                "подключения по локальной сети."};
    if (!has_number)
        return {"Ожидаем номер этого ПК",
                "Откройте главный экран. Передайте номер специалисту, когда он появится; пока номер не получен, "
                "подключиться по нему нельзя."};
    return {"Можно передать номер специалисту",
            "Назовите этот номер специалисту — он введёт его в Q-Zandrel Admin. Подключиться можно будет с вашего "
            "разрешения или по паролю, как настроено в доступе."};
}

void summary_step(Ui& ui, const WindowState& state) {
    const bool has_number = !group_number(state.number).empty();
    const Summary summary = summary_of(state, has_number);
    card(ui, Icon::check, summary.title, state.linked ? "Настройка завершена" : "Служба пока не отвечает", [&] {
        label(ui, summary.text);
        if (state.linked && state.server_online && has_number) {
            label(ui, "Номер этого компьютера уже выдан — сообщите его специалисту:", note());
            number_display(ui, state.number);
        }
        label(ui, "Пароль, файлы и сеть настраиваются в разделе «Настройки».", note());
    });
}

void finish(View& view) {
    keep(set_up, "done");
    view.done.go_to = Screen::main;
}

}  // namespace

Screen first_screen() {
    const auto kept = platform::read_plain_file(own_file(accepted), 100);
    return kept && trim(as_text(*kept)) == agreement_digest() ? after_agreement() : Screen::agreement;
}

void agreement_screen(Ui& ui, const WindowState& state, View& view) {
    ui.gap = 12;
    ui.row([&] {
        label(ui, "Лицензионное соглашение", {.font = {17, Weight::bold}, .colour = palette().text_strong});
        ui.spring();
        if (const auto chosen = language_choice(ui, text::language())) {
            (void)text::set_language(*chosen);
            ui.window.repaint_after(0);
        }
    });
    const auto who_is_there = [&] {
        if (!state.requests.empty())
            warning_note(ui,
                         filled("{} хочет подключиться и ждёт ответа. Запрос откроется, когда вы примете соглашение.",
                                specialist_name(state.requests.front().name)));
        else if (state.terminal)
            warning_note(ui, "Специалист просит разрешения запускать команды");
        else if (!state.sessions.empty())  // let in by whoever was at this PC before
            warning_note(ui, filled("{}: {}", text::tr("Специалист подключён к этому ПК"),
                                    specialist_line(state.sessions.front())));
    };
    const bool low = ui.height() < 320;
    if (!low) who_is_there();
    Frame frame = panel_frame();
    frame.margin = {16, 12, 16, 12};
    ui.frame(frame, [&] {
        ui.scroll({.name = "qz-license-text", .height = std::max(ui.height() - 124, 60.0), .shade = palette().surface},
                  [&] {
                      if (low) who_is_there();
                      agreement_view(ui);
                  });
    });
    bool& ticked = ui.keep<bool>("ticked");
    if (check_row(ui, "Я ознакомился с лицензионным соглашением и принимаю его условия", ticked)) ticked = !ticked;
    if (button(ui, {.text = "Принять и продолжить",
                    .kind = ButtonKind::primary,
                    .enabled = ticked,
                    .width = ui.width(),
                    .name = "accept"})) {
        keep(accepted, agreement_digest());
        view.done.go_to = after_agreement();
    }
}

void first_steps_screen(Ui& ui, const WindowState& state, View& view) {
    int& step = ui.keep<int>("step");
    label(ui, "Первый запуск Q-Zandrel Client", {.font = {20, Weight::bold}, .colour = palette().text_strong});
    label(ui, filled("Шаг {} из {}", step + 1, steps), small_note());
    progress_bar(ui, double(step + 1) / steps);
    ui.space(8);
    ui.scroll({.name = "step-body", .height = ui.height() - 56, .shade = palette().window_bg}, [&] {
        if (step == 0)
            theme_step(ui);
        else if (step == 1)
            check_step(ui, state, view);
        else
            summary_step(ui, state);
    });
    ui.space(8);
    bool back = false, on = false;
    ui.row([&] {
        const double half = (ui.width() - ui.gap) / 2;
        back = button(ui, {.text = step == 0 ? "Пропустить" : "Назад", .width = half, .name = "wizard-back"});
        on = button(ui, {.text = step + 1 < steps ? "Далее" : "Начать работу",
                         .kind = ButtonKind::primary,
                         .width = half,
                         .name = "wizard-next"});
    });
    if ((back && step == 0) || (on && step + 1 == steps))
        finish(view);
    else if (back || on)
        step += on ? 1 : -1;
}

}  // namespace qz::desktop
