#include "host/commands/tunnels.h"

#include "host/commands/commands.h"
#include "host/sessions/notices.h"
#include "host/sessions/terminal_and_tunnels.h"

namespace qz::host {

namespace {

void show_forwards(Host& host) {
    event::Tunnels list;
    for (auto& forward : host.forwards.list())
        list.forwards.push_back({forward.local_port, std::move(forward.host), forward.remote_port});
    fanout_admin(host.programs, list);
}

}  // namespace

void carry(Host& host, tunnel::Connection connection, const tunnel::Forward& forward) {
    auto* seat = host.seats.outgoing.by_id(forward.session);
    if (!seat || !seat->access.admitted || !seat->views() || seat->access.peer_restricted) return;
    const auto opened = tunnels_of(host, *seat).open_local(std::move(connection), forward.host, forward.remote_port);
    if (!opened) fanout_admin(host.programs, event::Notice{"Q-Zandrel Admin\nТуннель: " + opened.error().text});
}

void end_forwards(Host& host) {
    bool ended = false;
    for (const auto& forward : host.forwards.list()) {
        if (host.seats.outgoing.by_id(forward.session)) continue;
        host.forwards.close(forward.local_port);
        ended = true;
    }
    if (ended) show_forwards(host);
}

void run(Host& host, const HostCmd& from, command::TunnelOpen& wish) {
    const auto* seat = seat_of(host, from);
    if (!seat) return tell_admin(host, "Нет сеанса");
    const auto opened = host.forwards.open({std::move(wish.host), wish.local_port, wish.remote_port, seat->session});
    if (opened)
        show_forwards(host);
    else
        notify_admin(host, fmt::format("Туннель: {}", opened.error().text));
}

void run(Host& host, const HostCmd&, command::TunnelClose& wish) {
    host.forwards.close(wish.port);
    show_forwards(host);
}

}  // namespace qz::host
