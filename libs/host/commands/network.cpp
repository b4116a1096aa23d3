// How this PC meets others: its settings for the local network, who is there, and the control node.
#include "base/text.h"
#include "channel/sentences.h"
#include "host/commands/commands.h"
#include "host/commands/window.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/notices.h"
#include "lan/discovery.h"
#include "lan/settings.h"

namespace qz::host {

namespace {

// Writes a setting off the loop; false when it could not be kept.
template <class Value>
Task<bool> store(Host& host, bool (*write)(const lan::Path&, Value), Value value) {
    return host.pool.run([write, value, folder = host.cfg.state_dir] { return write(folder, value); });
}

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

Task<> run(Host& host, const HostCmd&, command::SetLanOnly& wish) {
    if (!co_await store(host, lan::set_lan_only, wish.on)) co_return notify_client(host, sentence::setting_not_kept);
    fanout(host.programs, event::LanOnly{wish.on});
    tell_client(host, wish.on ? "Принимаются подключения только из локальной сети"
                              : "Подключения по паролю через сервер снова разрешены");
}

Task<> run(Host& host, const HostCmd&, command::SetLanDiscovery& wish) {
    if (!co_await store(host, lan::set_lan_discovery, wish.on)) co_return notify(host, sentence::discovery_not_kept);
    host.lan.rules.visible = wish.on;
    fanout(host.programs, event::LanDiscovery{wish.on});
}

Task<> run(Host& host, const HostCmd&, command::SetLanDirect& wish) {
    if (!co_await store(host, lan::set_lan_direct, wish.on)) co_return notify(host, sentence::direct_not_kept);
    host.lan.rules.direct = wish.on;
    fanout(host.programs, event::LanDirect{wish.on});
}

Task<> run(Host& host, const HostCmd&, command::SetLanPort& wish) {
    if (wish.port == 0) co_return notify(host, sentence::bad_port);
    if (!co_await store(host, lan::set_lan_port, wish.port)) co_return notify(host, sentence::port_not_kept);
    fanout(host.programs, event::LanPort{wish.port});
    const auto old = host.lan.port;
    if (wish.port == old) co_return;
    if (lan_sessions(host))
        co_return tell(host,
                       "Новый порт локальной сети сохранён и будет применён после завершения активных сеансов по IP");
    if (!open_lan_listener(host, wish.port))
        co_return notify(host,
                         fmt::format("UDP-порт {} занят; прямые подключения остались на порту {}", wish.port, old));
    fanout(host.programs, link_state(host));
    tell(host, "Новый порт локальной сети применён");
}

Task<> run(Host& host, const HostCmd&, command::SetSoundCapture& wish) {
    std::string device(trim(wish.device));
    const bool stored =
        co_await host.pool.run([folder = host.cfg.state_dir, device] { return sound::store_device(folder, device); });
    if (!stored) co_return notify(host, sentence::sound_not_kept);
    host.ear.choose(device);
    fanout(host.programs, event::SoundCapture{std::move(device)});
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
    if (host.net.searching || host.net.wanted_node)
        tell_admin(host, user, "Выбор узла уже идёт");
    else if (book.current == wish.node)
        tell_admin(host, user, fmt::format("Узел {} уже текущий", wish.node));
    else if (!book.find(wish.node))
        notify_admin(host, user, fmt::format("Узел {} не из каталога", wish.node));
    else
        host.net.wanted_node = std::move(wish.node);
}

}  // namespace qz::host
