// What the main screen tells while nobody calls: this PC's number, its address in the local network, who may come in.
#include <fmt/format.h>
#include <fmt/ranges.h>

#include "desktop/screens/addresses.h"
#include "desktop/screens/main_screen.h"
#include "lan/settings.h"
#include "ui/kit.h"

namespace qz::desktop {
namespace {

using namespace ui;

// This only notes the wish: the rest of the frame is still drawn as the main screen, and the
// change comes when done.go_to is taken.
void open_settings(View& view, SettingsTab tab) {
    view.tab = tab;
    ++view.ways_to_settings;
    view.done.go_to = Screen::settings;
}

// Goes from the best state to the worst, and the first that fits returns. A link to the service
// without the server still leaves connections by IP, so that case gets an explanation and no
// repair buttons; those come only when the service itself can't be reached.
void service_status(Ui& ui, const WindowState& state, View& view) {
    if (state.linked && state.server_online) return status_chip(ui, "На связи с сервером", Tone::success);
    if (state.linked)
        return ui.hinted(
            "Подключение по номеру и вход в организацию заработают, когда появится связь с сервером. По IP в локальной "
            "сети можно подключиться с паролем доступа. Сеть и порты — в настройках.",
            [&] { status_chip(ui, "Сервер недоступен", Tone::danger); });
    const bool installed = !view.installation.unfinished();
    // A link_text equal to that of a fresh WindowState means nothing has been reported yet, so the
    // chip stays neutral instead of warning at each start. An unfinished installation skips this
    // and shows its offer at once.
    if (installed && state.link_text == WindowState().link_text)  // it has just begun
        return status_chip(ui, of_service(state.link_text), Tone::neutral);
    const auto status = "Служба Q-Service не запущена — приём подключений приостановлен";
    const Text details = filled(
        "{}\n{}: {}\n{}", text::tr(status), text::tr("Технические подробности"), text::tr_message(state.link_text),
        text::tr("Если Q-Zandrel ещё не установлен, нажмите «Установить». При ошибке установки откройте её "
                 "результат. Диагностика доступна в настройках."));
    if (installed) {
        ui.hinted(details, [&] { status_chip(ui, status, Tone::warning); });
        if (!state.link_text.starts_with("Служба Q-Zandrel"))  // these say no more than the status
            label(ui, filled("{}: {}", text::tr("Технические подробности"), text::tr_message(state.link_text)), note());
    } else {
        unfinished_installation(ui, details, view);
    }
    const bool can_mend = installed && !platform::variable("QZ_CLIENT_DIR");  // a trial's service is started by hand
    ui.row([&] {
        // `asks` opens the installation dialog, and `again` makes it speak of reinstalling.
        // Nothing is installed until the person confirms there.
        if (can_mend &&
            button(ui, {.text = "Переустановить", .kind = ButtonKind::link, .height = 28, .name = "reinstall"}))
            view.installation.asks = view.installation.again = true;
        if (button(ui, {.text = "Открыть настройки сети", .kind = ButtonKind::link, .height = 28}))
            open_settings(view, SettingsTab::network);
    });
}

// With the server online, the number is what counts. Otherwise a direct connection needs three
// things together: an open port, lan_direct and at least one address. If one is missing, a
// password wouldn't help, so it is mentioned only after that check.
Text what_to_say(const WindowState& state, bool has_number) {
    if (state.server_online) return has_number ? "Назовите этот номер специалисту" : "Ожидание номера от сервера";
    if (!state.listening || !state.lan_direct || state.lan_addresses.empty())
        return "Подключиться к этому ПК можно будет, когда появится связь с сервером";
    return state.password_set
               ? "По номеру сейчас не подключиться. Назовите специалисту адрес, который стоит ниже"
               : "По номеру сейчас не подключиться. Чтобы специалист вошёл по адресу, задайте пароль доступа";
}

// A text in large type that copies itself, with a button that says so.
bool wants_copy(Ui& ui, std::string_view name, const Text& label, const Text& hint, bool enabled,
                const Content& content) {
    // Set by a press on the text or on the button. The `|=` below matters: `||` would skip drawing
    // the button in the frame in which the text was pressed.
    bool wanted = false;
    ui.row([&] {
        wanted = pressable(ui, {.name = hint.source(), .label = label, .hint = hint, .enabled = enabled},
                           {.radius = 6, .margin = {0, 0, 0, 0}, .narrow = true}, content);
        ui.spring();
        wanted |=
            button(ui, {.text = "Копировать", .enabled = enabled, .icon = Icon::copy, .name = name, .hint = hint});
    });
    return wanted;
}

// Russian has three forms, chosen by the last digit, except that 11 to 14 take the third: 1 and 21
// give "адрес", 2 and 122 "адреса", 5, 12 and 111 "адресов". For 111, `tens` is 11, so its last
// digit 1 is overruled.
std::string count_of_addresses(std::size_t count) {
    const auto tens = count % 100, ones = count % 10;
    const bool teens = tens >= 11 && tens <= 14;
    const char* word = ones == 1 && !teens ? "адрес" : ones >= 2 && ones <= 4 && !teens ? "адреса" : "адресов";
    return fmt::format("{} {}", count, text::tr(word));
}

// Needs at least one address, because front() is taken unchecked; local_network_card returns
// before this call when the list is empty. The port is drawn paler than the address, but both are
// copied together.
void address_line(Ui& ui, const std::vector<std::string>& addresses, std::uint16_t port, View& view) {
    const auto with_port = [&](const std::string& address) { return fmt::format("{}:{}", address, port); };
    const Text first = as_is(with_port(addresses.front()));
    const bool copied = wants_copy(ui, "client-lan-copy", first, "Копировать адрес для подключения по IP", true, [&] {
        ui.row([&] {
            ui.gap = 0;
            label(ui, as_is(addresses.front()), {.font = {17, Weight::medium}, .colour = palette().text_strong});
            label(ui, as_is(fmt::format(":{}", port)), {.font = {17}, .colour = palette().text_secondary});
        });
    });
    // Copies here and now, unlike number_card, which leaves the work to whoever reads
    // done.copy_number. Success is told only when copy_text reports it.
    if (copied && copy_text(with_port(addresses.front())))
        view.status.success(ui, "Скопировано");
    else if (copied)
        view.status.error(ui, "Не удалось скопировать адрес — повторите попытку");
    if (addresses.size() < 2) return;
    std::vector<std::string> others;
    // The first address is already shown in large type, so it is left out. With three addresses
    // the line reads "и ещё 2 адреса", and its hint lists those two, one below the other, with the
    // port.
    std::transform(addresses.begin() + 1, addresses.end(), std::back_inserter(others), with_port);
    ui.hinted(as_is(fmt::format("{}", fmt::join(others, "\n"))),
              [&] { label(ui, filled("и ещё {}", count_of_addresses(others.size())), small_note()); });
}

// `value` is the word shown and `on` only picks the colour of its chip, so the caller has to keep
// the two in step.
struct Setting {
    Icon icon;
    Text title, value, hint;
    bool on;
    SettingsTab tab;
};
void setting_line(Ui& ui, const Setting& setting, View& view) {
    ui.row([&] {
        icon(ui, setting.icon);
        ui.column(0, [&] {
            ui.gap = 2;
            label(ui, setting.title, {.font = {14, Weight::medium}, .colour = palette().text_strong});
            status_chip(ui, setting.value, setting.on ? Tone::success : Tone::neutral);
        });
        ui.spring();
        // Both lines of the access card have a button with this same text, so the button is named
        // after the hint, which differs.
        if (button(ui, {.text = "Настроить ›",
                        .kind = ButtonKind::link,
                        .height = 28,
                        .name = setting.hint.source(),
                        .hint = setting.hint,
                        .font = {13, Weight::medium}}))
            open_settings(view, setting.tab);
    });
}

}  // namespace

// While there is no number, the card is still drawn but copying is disabled. A press only sets
// done.copy_number.
void number_card(Ui& ui, const WindowState& state, View& view) {
    const std::string number = group_number(state.number);
    const bool known = !number.empty();
    ui.frame(panel_frame(), [&] {
        section_header(ui, Icon::monitor, "Номер этого ПК");
        if (wants_copy(ui, "client-own-main-copy", as_is(number), "Копировать номер", known,
                       [&] { number_display(ui, state.number); }))
            view.done.copy_number = true;
        if (!state.why_new.empty()) label(ui, of_service(state.why_new));
        // Without a link to the service, the fields this advice is based on aren't confirmed, so
        // only service_status speaks.
        if (state.linked) label(ui, what_to_say(state, known));
        service_status(ui, state, view);
    });
}

// Has two shapes. Without a password the whole card is one button that leads to the access
// settings, and no address is shown. password_set can also be false merely because the service
// hasn't answered yet, which is why the hint depends on `linked`.
void local_network_card(Ui& ui, const WindowState& state, View& view) {
    const Text title = "Подключение по IP в локальной сети";
    if (!state.password_set) {
        if (pressable(ui,
                      {.name = "open-access",
                       .label = title,
                       .hint = state.linked ? "Для входа по IP в локальной сети всегда нужен пароль."
                                            : "Дождитесь связи со службой: условия подключения пока не подтверждены."},
                      panel_frame(), [&] {
                          section_header(ui, Icon::globe, title);
                          label(ui, filled("{} ›", text::tr("Требуется пароль")),
                                {.font = {13, Weight::medium}, .colour = palette().accent_text});
                      }))
            open_settings(view, SettingsTab::access);
        return;
    }
    // Only the first address is shown in large type and copied, so the order decides which one the
    // person passes on.
    const auto addresses = likely_first(state.lan_addresses);
    const auto port = state.listening_port;
    ui.frame(panel_frame(), [&] {
        section_header(ui, Icon::globe, title);
        // A port that is taken goes before a missing network, so one message appears at most. In
        // that case the addresses are still listed, but the advice to enter one is withheld below.
        if (!state.listening)
            label(ui, filled("Порт локальной сети (UDP {}) занят другим процессом. Освободите порт или перезапустите "
                             "службу Q-Service.",
                             port));
        else if (addresses.empty())
            label(ui, "Сеть не найдена. Подключите кабель или Wi-Fi — адрес появится здесь автоматически.", note());
        // Guards address_line, which takes the first element unchecked.
        if (addresses.empty()) return;
        address_line(ui, addresses, port, view);
        // The port may be left out only if it is the default one; with another port the specialist
        // must enter it too.
        if (state.listening)
            label(ui,
                  port == lan::default_port ? "Укажите этот адрес в Q-Zandrel Admin; порт можно не писать."
                                            : "Укажите этот адрес в Q-Zandrel Admin вместе с портом.",
                  note());
    });
}

// Shows the two settings without changing them; each button opens the settings tab where that is
// done.
void access_card(Ui& ui, const WindowState& state, View& view) {
    ui.frame(panel_frame(), [&] {
        label(ui, "Параметры доступа", note());
        setting_line(ui,
                     {.icon = Icon::key,
                      .title = "Постоянный доступ по паролю",
                      .value = state.password_set ? "Задан" : "Выключен",
                      .hint = "Настроить доступ по паролю",
                      .on = state.password_set,
                      .tab = SettingsTab::access},
                     view);
        separator(ui);
        setting_line(ui,
                     {.icon = Icon::folder,
                      .title = "Обмен файлами",
                      .value = state.files_receive ? "Включён" : "Выключен",
                      .hint = "Настроить приём файлов",
                      .on = state.files_receive,
                      .tab = SettingsTab::files},
                     view);
    });
}

void support_tiles(Ui& ui, View& view) {
    // Two halves and the gap between them fill the width: with a width of 400 and a gap of 8, each
    // tile gets 196.
    const double half = (ui.width() - ui.gap) / 2;
    const auto tile = [&](Icon sign, const Text& title, const Text& hint, SupportCard card) {
        Frame frame = panel_frame();
        frame.margin = {16, 12, 16, 12};
        frame.width = half;
        if (pressable(ui, {.name = hint.source(), .label = title, .hint = hint}, frame, [&] {
                ui.gap = 4;
                ui.row([&] {
                    icon(ui, sign);
                    label(ui, title, {.font = {14, Weight::medium}, .colour = palette().text_strong});
                });
                label(ui, "Открыть ›", {.font = {13, Weight::medium}, .colour = palette().accent_text});
            })) {
            // Both tiles lead to the same tab. looked_for tells it which card was meant;
            // journals_card, for one, passes its own SupportCard to show_if_looked_for.
            open_settings(view, SettingsTab::about);
            view.looked_for = card;
        }
    };
    ui.row([&] {
        tile(Icon::book, "Журналы сеансов", "Открыть журналы сеансов", SupportCard::journals);
        tile(Icon::pulse, "Диагностика", "Открыть диагностику", SupportCard::diagnostics);
    });
}

}  // namespace qz::desktop
