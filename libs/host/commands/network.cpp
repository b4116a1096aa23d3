// How this PC meets others: its settings for the local network, who is there, and the control node.
#include "host/commands/network.h"

#include "base/text.h"
#include "channel/sentences.h"
#include "host/commands/commands.h"
#include "host/commands/settings.h"
#include "host/commands/window.h"
#include "host/sessions/access.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/notices.h"
#include "lan/addresses.h"
#include "lan/discovery.h"
#include "lan/settings.h"
#include "lan/sockets.h"
#include "screen/sound.h"

namespace qz::host {

namespace {

constexpr auto on_off = [](bool on) { return on ? "on" : "off"; };

Task<> search_lan(Host& host, std::uint32_t user) {
    const auto& listener = host.lan.listener;
    auto found = co_await lan::discover(listener ? std::optional(listener->address()) : std::nullopt);
    fanout_admin(host.programs, user, event::LanHosts{std::move(found)});
}

Task<> ask_lan_pc(Host& host, std::string target, std::uint32_t user) {
    auto card = co_await lan::info(std::move(target));
    if (card)
        fanout_admin(host.programs, user, event::LanCard{std::move(*card)});
    else
        tell_admin(host, user, card.error().text);
}

}  // namespace

Task<Result<>> store(Host& host, const HostCmd&, command::SetLanOnly& wish) {
    const auto kept = co_await keep(host, settings::lan_only, on_off(wish.on));
    if (!kept) co_return kept;
    if (wish.on) turn_out_if(host, [](const Seat& seat) { return !seat.lan; });
    fanout(host.programs, event::LanOnly{wish.on});
    tell_client(host, wish.on ? "Принимаются подключения только из локальной сети"
                              : "Подключения по паролю через сервер снова разрешены");
    co_return kept;
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetLanDiscovery& wish) {
    const auto kept = co_await keep(host, settings::lan_discovery, on_off(wish.on),
                                    "Настройка обнаружения в локальной сети не сохранилась");
    if (!kept) co_return kept;
    host.lan.rules.visible = wish.on;
    fanout(host.programs, event::LanDiscovery{wish.on});
    co_return kept;
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetLanDirect& wish) {
    const auto kept =
        co_await keep(host, settings::lan_direct, on_off(wish.on), "Настройка прямых подключений не сохранилась");
    if (!kept) co_return kept;
    host.lan.rules.direct = wish.on;
    if (!wish.on) turn_out_if(host, [](const Seat& seat) { return seat.lan.has_value(); });
    fanout(host.programs, event::LanDirect{wish.on});
    co_return kept;
}

// Kept once it works: after a start with a port that others have, nobody would reach this PC by its address.
Task<Result<>> store(Host& host, const HostCmd&, command::SetLanPort& wish) {
    if (wish.port == 0) co_return refuse(host, "Порт прямых подключений должен быть от 1 до 65535");
    const auto old = host.lan.port;
    const bool moves = wish.port != old, later = moves && lan_sessions(host);
    const auto works = [&] {
        return later ? lan::certain_port(host.loop.get_executor(), wish.port).has_value()
                     : open_lan_listener(host, wish.port);
    };
    if (moves && !works())
        co_return refuse(host,
                         fmt::format("UDP-порт {} занят; прямые подключения остались на порту {}", wish.port, old));
    const auto kept =
        co_await keep(host, settings::lan_port, std::to_string(wish.port), "Порт прямых подключений не сохранился");
    if (!kept) {
        if (moves && !later) open_lan_listener(host, old);
        co_return kept;
    }
    fanout(host.programs, event::LanPort{wish.port});
    if (later) {
        tell(host, "Новый порт локальной сети сохранён и будет применён после завершения активных сеансов по IP");
    } else if (moves) {
        fanout(host.programs, link_state(host));
        tell(host, "Новый порт локальной сети применён");
    }
    co_return kept;
}

Task<Result<>> store(Host& host, const HostCmd&, command::SetSoundCapture& wish) {
    std::string device(trim(wish.device));
    constexpr auto not_kept = "Устройство захвата звука не сохранилось";
    if (!device.empty() && !sound::is_device_name(device)) co_return refuse(host, not_kept);
    const auto kept = co_await keep(host, settings::sound_device, device, not_kept);
    if (!kept) co_return kept;
    host.sound_device = device;
    fanout(host.programs, event::SoundCapture{std::move(device)});
    co_return kept;
}

void run(Host& host, const HostCmd& from, command::DiscoverLan&) {
    host.tasks.spawn("LAN search", search_lan(host, from.user()));
}
void run(Host& host, const HostCmd& from, command::LanInfo& wish) {
    host.tasks.spawn("LAN question", ask_lan_pc(host, std::move(wish.target), from.user()));
}

void run(Host& host, const HostCmd& from, command::PickNode& wish) {
    const auto user = from.user();
    const auto& book = host.net.search.book;
    if (!from.program->speaks_for_this_pc())
        from.program->refuse(from.command->index(), sentence::not_at_the_screen);
    else if (host.net.searching || host.net.wanted_node)
        tell_admin(host, user, "Выбор узла уже идёт");
    else if (book.current == wish.node)
        tell_admin(host, user, fmt::format("Узел {} уже текущий", wish.node));
    else if (!book.find(wish.node))
        notify_admin(host, user, fmt::format("Узел {} не из каталога", wish.node));
    else
        host.net.wanted_node = std::move(wish.node);
}

void follow_addresses(Host& host) {
    if (auto now = lan::local_addrs(); std::exchange(host.lan.addresses, now) != now)
        fanout(host.programs, link_state(host));
}

void follow_port_setting(Host& host) {
    const auto port = lan::configured_lan_port(host.cfg.state_dir);
    const bool is_new = port != host.lan.port;
    if ((host.lan.listener && !is_new) || lan_sessions(host) || !open_lan_listener(host, port)) return;
    fanout(host.programs, link_state(host));
    if (is_new) tell(host, "Новый порт локальной сети применён");
}

}  // namespace qz::host
