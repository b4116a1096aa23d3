#include "host/commands/hang_up.h"

#include "host/commands/commands.h"
#include "host/sessions/feeds.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/sent_away.h"
#include "host/sessions/session_lists.h"

namespace qz::host {

namespace {

// The person here would take the end of a session to another PC for that of whoever works on this one.
void tell_ended(Host& host, const About& about, bool was_here, std::string_view outcome) {
    const event::Notice notice{card(host, "Q-Zandrel", outcome)};
    if (was_here) fanout_client(host.programs, notice);
    fanout_admin_scoped(host.programs, about, notice);
}

constexpr auto ended = "Сеанс завершён";

// A peer without a road hears of it from the server alone.
Task<> end_by_server(Host& host, std::string session, std::optional<std::uint32_t> user, bool was_here) {
    const auto told = co_await host.server.hangup(session);
    tell_ended(host, {session, user}, was_here,
               told ? ended : fmt::format("Сервер не узнал о завершении: {}", told.error().text));
}

}  // namespace

void run(Host& host, const HostCmd& from, command::Hangup& wish) {
    // It ended with another one, or before this service began.
    if (!retire_dial(host, wish.session) && !host.seats.by_session(wish.session))
        control_for(host, from.user(),
                    [session = wish.session](Host& host) -> Task<> { (void)co_await host.server.hangup(session); });
    hang_up(host, wish.session, from.role);
}

void hang_up(Host& host, std::string session, Role who) {
    host.book.clear_session(session);
    auto* seat = host.seats.by_session(session);
    const auto user = seat ? seat->user : std::nullopt;
    const bool was_here = who == Role::Client || host.seats.incoming.by_id(session);
    const bool by_server = seat && !seat->lan && !seat->reachable();
    if (seat && !by_server) say_goodbye(host, *seat);
    auto* own = host.seats.outgoing.by_id(session);
    const bool his_own = own && who == Role::Admin;  // also when he works on this very PC
    if (own) {
        own->end_reason = "завершён на этом ПК";
        drop_outgoing(host, session);
    }
    std::optional<proto::PublicKey> sent_away;
    host.seats.incoming.drop_if([&](Seat& seat) {
        if (seat.session != session) return false;
        if (!his_own) {
            sent_away = seat.device();
            send_away(host, seat);
        }
        seat.end_reason = his_own ? "специалист завершил сеанс" : "завершил человек за этим ПК";
        return true;
    });
    refresh_live(host);
    announce_live_sessions(host);
    if (by_server)
        host.tasks.spawn("hang up", end_by_server(host, session, user, was_here));
    else
        tell_ended(host, {session, user}, was_here, ended);

    // While he is here, he gets into further sessions unasked: the person may not know of the newest one yet.
    for (const auto& other : host.seats.incoming)
        if (sent_away && other.device() == sent_away) return hang_up(host, other.session, who);
}

void follow_dismissal(Host& host) {
    if (!host.feed.dismissed()) return;
    const auto& guests = host.seats.incoming;
    const auto watching = [&] { return std::ranges::find_if(guests, &Seat::watched); };
    for (auto next = watching(); next != guests.end(); next = watching()) hang_up(host, (*next).session, Role::Client);
}

}  // namespace qz::host
