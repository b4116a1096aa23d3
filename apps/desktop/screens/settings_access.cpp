#include <fmt/ranges.h>

#include <algorithm>

#include "base/text.h"
#include "desktop/link/settings_file.h"
#include "desktop/screens/settings.h"
#include "proto/policy.h"

namespace qz::desktop {
namespace {

using namespace ui;

void access_mode_card(Ui& ui, const WindowState& state, View& view) {
    const char* subtitle = "Когда спрашивать разрешение при подключении по номеру. По IP всегда нужен пароль.";
    card(ui, Icon::user, "Режим доступа", subtitle, [&] {
        ui.gap = 2;
        std::uint8_t mode = 0;
        for (const char* text : {"Всегда спрашивать", "Спрашивать при открытом окне", "Вход только по паролю"}) {
            if (radio_row(ui, "Режим доступа", text, state.access_mode == mode) && state.access_mode != mode)
                view.done.send({command::SetAccessMode{mode}});
            ++mode;
        }
        if (state.password_set) warning_note(ui, "Кто знает пароль доступа, входит без вопроса");
    });
}

void allowed_devices_card(Ui& ui, const WindowState& state, View& view) {
    const char* subtitle =
        "По одному на строку: номер специалиста или отпечаток устройства. Пусто — запрос может отправить любой, кто "
        "знает номер";
    const char* by_address =
        "Кто подключается по адресу, номера не называет: его пускают только по отпечатку. Отпечаток указан в журнале "
        "сеанса и в уведомлении об отказе.";
    card(ui, Icon::monitor, "Разрешённые устройства", subtitle, [&] {
        struct List {
            std::string text;
            bool edited = false;
            std::size_t wish = 0;
        };
        List& list = ui.keep<List>("list");
        if (state.outcome(list.wish) == Outcome::done) list.edited = false;
        if (!list.edited) list.text = fmt::to_string(fmt::join(state.allowed_devices, "\n"));
        if (text_field(ui, list.text,
                       {.name = "devices",
                        .label = "Разрешённые устройства",
                        .hint = "123 456 789\nили отпечаток устройства",
                        .height = 92,
                        .lines = true})
                .changed) {
            list.edited = true;
            list.wish = 0;
        }
        label(ui, by_address, note());
        if (!state.refused_device.empty())
            ui.row([&] {
                label(ui, "Последний отказ:", note());
                selectable(ui, as_is(state.refused_device), {.font = {13, Weight::regular, true}});
            });
        if (!button(ui, {.text = "Сохранить",
                         .kind = ButtonKind::primary,
                         .enabled = list.edited && !state.waits_for(list.wish),
                         .width = ui.width(),
                         .name = "devices-save"}))
            return;
        std::vector<std::string> entries;
        for (std::string_view rest = list.text; !rest.empty();)
            if (const auto line = trim(next_line(rest)); !line.empty()) entries.emplace_back(line);
        // The service takes the digits out of anything, and a name would keep everybody out.
        const auto wrong = std::ranges::find_if(entries, [](auto& entry) { return !device_key(entry); });
        if (wrong != entries.end()) {
            view.status.error(ui, filled("«{}» — не номер из 9 цифр и не отпечаток устройства", *wrong));
            return;
        }
        view.done.send({.command = command::SetAllowedDevices{std::move(entries)}, .wish = &list.wish});
    });
}

void idle_limit_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::clock, "Завершать сеанс при бездействии", "Сеанс без ввода специалиста закроется сам", [&] {
        std::vector<std::uint8_t> limits{0, 10, 15, 30, 60};
        const auto now = std::ranges::find(limits, state.idle_minutes) - limits.begin();
        if (now == std::ssize(limits)) limits.push_back(state.idle_minutes);
        std::vector<Text> labels;
        for (const auto minutes : limits) labels.push_back(minutes ? filled("{} минут", minutes) : "Не завершать");
        const auto chosen = drop_down(ui, {.name = "qz-idle-limit",
                                           .about = "Завершать сеанс при бездействии",
                                           .labels = labels,
                                           .selected = int(now)});
        if (chosen && *chosen != now) view.done.send({command::SetIdleLimit{limits[std::size_t(*chosen)]}});
        if (state.idle_minutes == 0)
            label(ui,
                  "«Не завершать» оставляет забытый сеанс открытым без предела — закрыть его сможете только вы или "
                  "специалист.",
                  caption());
    });
}

// Applied by Enter, or when the person leaves the field; not when something else takes the screen or the keyboard away.
void port_row(Ui& ui, const WindowState& state, View& view) {
    struct Port {
        std::string text;
        bool held = false;  // the person is typing it
        std::size_t wish = 0;
        quint64 drawn_in = 0;
    };
    Port& port = ui.keep<Port>("port");
    if (std::exchange(port.drawn_in, ui.window.frame_number) + 1 < ui.window.frame_number)
        port.held = false, port.wish = 0;
    const auto typed = [&] { return to_number<std::uint16_t>(port.text).value_or(0); };
    if (port.wish && typed() == state.lan_port) port.wish = 0;
    if (!port.held && !port.wish) port.text = std::to_string(state.lan_port);
    const bool refused = port.wish && !state.waits_for(port.wish);
    ui.row([&] {
        label(ui, "UDP-порт прямых подключений");
        ui.spring();
        const auto field = text_field(
            ui, port.text,
            {.name = "lan-port", .label = "UDP-порт прямых подключений", .width = 72, .limit = 8, .error = refused});
        if (field.changed) port.wish = 0;
        const bool left = port.held && !field.focused && ui.window.isActiveWindow();
        port.held = !field.submitted && !left && (port.held || field.focused);
        if (field.submitted) ui.window.focus(0);
        if ((field.submitted || left) && typed() != state.lan_port)  // the service refuses what is no port, as port 0
            view.done.send({.command = command::SetLanPort{typed()}, .wish = &port.wish});
    });
    if (refused)
        label(ui, "Порт не изменён: нажмите в поле Enter, чтобы повторить", {.font = {13}, .colour = palette().danger});
}

void access_boundary_card(Ui& ui, const WindowState& state, View& view) {
    card(ui, Icon::shield, "Граница доступа", "Кому разрешён вход по паролю", [&] {
        if (toggle_row(ui, {.title = "Вход по паролю только из локальной сети",
                            .hint = "Тогда запросы пароля через сервер не принимаются",
                            .on = state.lan_only,
                            .name = "lan-only"}))
            view.done.send({command::SetLanOnly{!state.lan_only}});
        if (toggle_row(ui,
                       {.title = "Показывать этот ПК в поиске сети",
                        .hint = "Другие Q-Zandrel в локальной сети увидят имя и адрес этого ПК; прямое подключение по "
                                "известному адресу останется доступным",
                        .on = state.lan_discovery,
                        .name = "lan-discovery"}))
            view.done.send({command::SetLanDiscovery{!state.lan_discovery}});
        if (toggle_row(ui,
                       {.title = "Принимать прямые подключения по сети",
                        .hint = "Другие ПК могут начать подключение по IP-адресу в локальной сети; подтверждение или "
                                "пароль всё равно обязательны",
                        .on = state.lan_direct,
                        .name = "lan-direct"}))
            view.done.send({command::SetLanDirect{!state.lan_direct}});
        ui.space(4);
        port_row(ui, state, view);
        label(ui, "По этому UDP-порту другие ПК могут начать прямое подключение; активные сеансы не разрываются",
              caption());
    });
}

void tunnel_policy_card(Ui& ui, const WindowState& state, View& view) {
    const char* subtitle = "Может ли специалист открывать TCP-соединения с этого ПК";
    card(ui, Icon::arrow, "Проброс портов", subtitle, [&] {
        const int policy = std::min<int>(state.tunnel_policy, 2);
        const auto chosen = segmented_choice(ui, {.name = "mode",
                                                  .about = "Проброс портов",
                                                  .labels = {"Запрещён", "Этот ПК", "ПК и сеть"},
                                                  .selected = policy,
                                                  .enabled = state.linked,
                                                  .hint = state.linked ? Text() : no_link});
        if (chosen && *chosen != policy) view.done.send({command::SetTunnelPolicy{std::uint8_t(*chosen)}});
        if (policy == 0) label(ui, "Туннели выключены: специалист не откроет ни одного порта.", note());
        if (policy == 1) label(ui, "Доступны только службы самого этого ПК.", note());
        if (policy == 2)
            warning_note(ui,
                         "Специалист сможет подключаться к адресам в сети этого ПК. Включайте, только если это нужно.");
        if (std::ranges::any_of(state.sessions, [&](const Session& session) {
                return proto::policy::choice::tunnels_in(session.rights) < policy;
            }))
            label(ui, "Текущий сеанс это не меняет: специалисту нужно подключиться заново.", note());
    });
}

}  // namespace

void access_tab(Ui& ui, const WindowState& state, View& view) {
    for (DrawScreen* draw : {access_password_card, access_code_card, access_mode_card, allowed_devices_card,
                             idle_limit_card, access_boundary_card, tunnel_policy_card})
        draw(ui, state, view);
}

}  // namespace qz::desktop
