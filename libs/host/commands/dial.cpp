// The specialist names a PC: by its number over the control server, by its address or name over the local network.
#include "host/commands/commands.h"
#include "host/commands/connect.h"
#include "host/commands/hang_up.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/opened.h"
#include "lan/target.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

Task<> dial_number(Host& host, std::string target, std::optional<std::uint8_t> screen,
                   std::shared_ptr<LocalAttempt> attempt) {
    if (attempt->cancelled) co_return;
    const auto& seats = host.seats.outgoing;
    const auto known = std::ranges::find_if(
        seats, [&](const auto& seat) { return seat.outgoing_to == target && seat.user == attempt->user; });
    if (!screen && known != seats.end()) {
        const Seat& seat = *known;
        if (!seat.opened || seat.reachable()) co_return tell_dialled(host, attempt->user, &seat);
        // He does not wait until the session that has lost its road is given up.
        hang_up(host, seat.session, Role::Admin);
    }
    co_await connect_over_server(host, {std::move(target), {}, screen}, std::move(attempt));
}

void dial(Host& host, std::string target, std::optional<std::uint8_t> screen, std::shared_ptr<LocalAttempt> attempt) {
    if (lan::is_lan_target(target)) return connect_lan(host, std::move(target), screen, attempt);
    if (auto number = proto::digits9(target)) target = std::move(*number);
    cancel_dials(host, attempt->user);
    control_for(host, attempt->user, [=](Host& host) { return dial_number(host, target, screen, attempt); });
}

}  // namespace

void run(Host& host, const HostCmd& from, command::Connect& wish) {
    dial(host, std::move(wish.target), {}, from.new_attempt());
}
void run(Host& host, const HostCmd& from, command::ConnectWithMode& wish) {
    dial(host, std::move(wish.target), wish.screen, from.new_attempt());
}
void run(Host& host, const HostCmd& from, command::ConnectAttempt& wish) {
    dial(host, std::move(wish.target), {}, from.attempt);
}

}  // namespace qz::host
