#include "host/commands/tunnels.h"

#include "host/commands/commands.h"
#include "host/sessions/notices.h"
#include "host/sessions/terminal_and_tunnels.h"
#include "platform/sockets.h"

namespace qz::host {

namespace {

// Who opened the session sees its ports, and may close them.
bool may_see(const Host& host, const Program& program, const tunnel::Forward& forward) {
    const auto* seat = host.seats.outgoing.by_id(forward.session);
    return seat && program.may_see(seat->user);
}

void show_forwards(Host& host) {
    const auto all = host.forwards.list();
    for (const auto& program : host.programs) {
        if (program->role != Role::Admin) continue;
        event::Tunnels list;
        for (const auto& forward : all)
            if (may_see(host, *program, forward))
                list.forwards.push_back({forward.local_port, forward.host, forward.remote_port});
        program->send(list);
    }
}

constexpr std::uint16_t first_open_port = 1024;  // below, only the system listens, and trusts what it finds there

// Anybody on this PC can connect to the port; the other network was opened to one of them. The system prints for him.
bool is_theirs(const Seat& seat, tunnel::Connection& connection) {
    boost::system::error_code gone;
    const auto port = connection.local_endpoint(gone).port();
    const auto user = platform::user_at_other_end(connection.native_handle());
    return !seat.user ||
           (user && (user == seat.user || (port >= first_open_port && platform::is_system_account(*user))));
}

// Takes a connection to such a port into its session, or closes it.
void carry(Host& host, tunnel::Connection connection, const tunnel::Forward& forward) {
    auto* seat = host.seats.outgoing.by_id(forward.session);
    if (!seat || !seat->views() || !is_theirs(*seat, connection)) return;
    const auto opened = tunnels_of(host, *seat).open_local(std::move(connection), forward.host, forward.remote_port);
    if (!opened) notify_admin(host, seat->user, fmt::format("Туннель: {}", opened.error().text));
}

}  // namespace

void end_forwards(Host& host) {
    bool ended = false;
    for (const auto& forward : host.forwards.list()) {
        if (host.seats.outgoing.by_id(forward.session) || host.book.planned(forward.session)) continue;
        host.forwards.close(forward.local_port);
        ended = true;
    }
    if (ended) show_forwards(host);
}

void restore_forwards(Host& host, std::string_view session, const std::string& renamed) {
    host.forwards.follow(session, renamed);
    show_forwards(host);
}

void run(Host& host, const HostCmd& from, command::TunnelOpen& wish) {
    const auto* seat = seat_of(host, from);
    if (!seat) return tell_admin(host, from.user(), "Нет сеанса");
    const auto opened = host.forwards.open(
        {std::move(wish.host), wish.local_port, wish.remote_port, seat->session},
        [&host](auto connection, const auto& forward) { carry(host, std::move(connection), forward); });
    if (opened)
        show_forwards(host);
    else
        notify_admin(host, from.user(), fmt::format("Туннель: {}", opened.error().text));
}

void run(Host& host, const HostCmd& from, command::TunnelClose& wish) {
    for (const auto& forward : host.forwards.list())
        if (forward.local_port == wish.port && may_see(host, *from.program, forward)) host.forwards.close(wish.port);
    show_forwards(host);
}

}  // namespace qz::host
