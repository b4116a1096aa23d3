#include <algorithm>

#include "base/control_server.h"
#include "base/text.h"
#include "desktop/screens/settings.h"
#include "lan/allow.h"

namespace qz::desktop {
namespace {

using namespace ui;

Text local_address(const WindowState& state) {
    std::string text = "—";
    if (!state.lan_addresses.empty()) text = fmt::format("{}:{}", state.lan_addresses.front(), state.listening_port);
    if (state.lan_addresses.size() > 1) text = text::format("{} и ещё {}", text, state.lan_addresses.size() - 1);
    return as_is(state.listening || !state.linked ? text : text::format("{} · порт занят", text));
}

void network_state_card(Ui& ui, const WindowState& state) {
    card(ui, Icon::globe, "Сеть", {}, [&] {
        if (!state.linked) {
            status_chip(ui, "Ожидание службы", Tone::warning);
            label(ui, "Проверьте, что служба Q-Service запущена; переустановить её можно во вкладке «О программе»",
                  note());
        } else if (state.server_online) {
            status_chip(ui, "Сервер доступен", Tone::success);
        } else {
            status_chip(ui, "Сервер недоступен · по IP в локальной сети нужен пароль доступа", Tone::danger);
        }
        ui.column(0, [&] {
            ui.gap = 0;
            value_row(ui, {.name = "Сервер", .value = as_is(built_in_control_server().address), .separator = false});
            value_row(ui, {.name = "Протокол", .value = as_is("Ed25519 · ChaCha20-Poly1305")});
            value_row(ui, {.name = "Локальный UDP", .value = local_address(state)});
        });
    });
}

std::optional<std::string> subnet_in(std::string_view typed) {
    const auto subnet = lan_allow::Cidr::parse(trim(typed));
    if (!subnet || !subnet->address.is_v4()) return std::nullopt;
    return fmt::format("{}/{}", subnet->address.to_string(), subnet->prefix);
}

void lan_subnets_card(Ui& ui, const WindowState& state, View& view) {
    const char* subtitle =
        "Разрешить подключение по IP только из указанных подсетей. Пустой список разрешает подключение из любой "
        "локальной сети.";
    card(ui, Icon::shield, "Разрешённые подсети", subtitle, [&] {
        const auto& now = state.lan_allow;
        if (now.empty()) label(ui, "Ограничений нет", note());
        for (std::size_t index = 0; index < now.size(); ++index)
            ui.part(now[index], [&] {
                ui.row([&] {
                    label(ui, as_is(now[index]), {.colour = palette().text_strong});
                    ui.spring();
                    if (!button(ui, {.kind = ButtonKind::quiet,
                                     .enabled = state.linked,
                                     .icon = Icon::trash,
                                     .height = 32,
                                     .name = "subnet-remove",
                                     .hint = "Удалить подсеть"}))
                        return;
                    auto others = now;
                    others.erase(others.begin() + std::ptrdiff_t(index));
                    view.done.send({command::SetLanAllow{std::move(others)}});
                });
            });
        separator(ui);
        ui.space(4);
        label(ui, "Подсеть (CIDR)", small_note());
        std::string& typed = ui.keep<std::string>("typed");
        std::size_t& wish = ui.keep<std::size_t>("wish");
        if (state.outcome(wish) == Outcome::done) typed.clear(), wish = 0;
        const auto subnet = subnet_in(typed);
        bool add = false;
        ui.row([&] {
            const auto field = text_field(
                ui, typed,
                {.name = "cidr", .label = "Подсеть (CIDR)", .hint = "10.0.0.0/24", .width = ui.width() - 118});
            if (field.changed) wish = 0;
            add = field.submitted;
            add |= button(ui, {.text = "Добавить",
                               .kind = ButtonKind::primary,
                               .enabled = state.linked && subnet,
                               .width = 110,
                               .name = "subnet-add"});
        });
        if (!add || !state.linked || !subnet) return;
        auto longer = now;
        if (std::ranges::find(now, *subnet) == now.end()) longer.push_back(*subnet);
        view.done.send({.command = command::SetLanAllow{std::move(longer)}, .wish = &wish});
    });
}

}  // namespace

void network_tab(Ui& ui, const WindowState& state, View& view) {
    network_state_card(ui, state);
    lan_subnets_card(ui, state, view);
}

}  // namespace qz::desktop
