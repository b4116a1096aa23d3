#include "host/sessions/ends.h"

#include "channel/sentences.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/power.h"
#include "host/sessions/session_lists.h"
#include "state/policies.h"

namespace qz::host {

namespace {

constexpr auto idle_warning = 60s;     // before an idle session is closed
constexpr auto working_pause = 10s;    // no idleness yet, however short the limit is
constexpr auto password_limit = 5min;  // for a specialist who has to ask for it first
constexpr auto road_limit = 3min;      // for a session without a road: a PC may sleep, the person there may think

}  // namespace

void lose_session(Host& host, std::string session) {
    const About about{session, host.seats.outgoing.by_id(session)->user};  // outlives the seat
    drop_outgoing(host, session);
    if (host.book.planned(session))
        tell_about(host, about, "Связь прервалась. Восстановление сеанса через несколько секунд");
    else
        notify_about(host, about, "Сеанс закрыт: связь потеряна");
}

void close_calls_without_key(Host& host) {
    const auto& calls = host.seats.outgoing;
    const auto next = [&] {
        return std::ranges::find_if(calls, [](const Seat& seat) {
            return !seat.lan && !seat.open() && !seat.over && Clock::now() >= seat.key_due;
        });
    };
    for (auto call = next(); call != calls.end(); call = next()) {
        const auto& seat = *call;
        host.tell_server(proto::wire::Hangup{seat.session});
        // One that comes back by itself goes on trying: the other PC may sleep, and the server not know it yet.
        if (seat.was_with && host.book.plan(seat, Resume::link_lost)) {
            lose_session(host, seat.session);
            continue;
        }
        notify_about(host, seat.about(),
                     host.server.connected() ? "Тот ПК не отвечает: он выключен, спит или без связи. Подключитесь ещё раз"
                                             : "Связь с сервером прервалась во время вызова. Подключитесь ещё раз");
        host.book.clear_session(seat.session);
        drop_outgoing(host, seat.session);
    }
}

void close_idle_sessions(Host& host) {
    const auto limit = idle_limit(host.cfg.state_dir) * 60s;
    if (limit == 0s) return;
    for (auto& seat : host.seats.incoming) {
        if (!seat.let_in()) continue;
        const auto idle = elapsed(seat.last_activity);
        if (idle >= limit) {
            seat.end("закрыт за бездействие");
        } else if (idle >= std::max<Clock::duration>(limit - idle_warning, working_pause) &&
                   !std::exchange(seat.idle_warned, true)) {
            tell_client(host, sentence::idle);
            tell_guest(seat, sentence::idle);  // he only waits
        }
    }
}

void close_unproven_sessions(Host& host) {
    for (auto& seat : host.seats.incoming) {
        const bool owes = seat.guest.stage == Guest::owes_password || seat.guest.stage == Guest::owes_code;
        if (seat.over || !owes || elapsed(seat.opened_at) < password_limit) continue;
        turn_out(seat, "пароль доступа не введён");
    }
}

void close_stranded_sessions(Host& host) {
    host.seats.each([&](Seat& seat) {
        if ((!seat.viewer() && seat.guest.stage == Guest::asks_person) || seat.reachable())
            seat.stranded.reset();
        else if (!seat.stranded)
            seat.stranded = Clock::now();
        else if (elapsed(*seat.stranded) >= road_limit)
            seat.end();
    });
}

void drop_closed(Host& host) {
    const auto leave = [&](Seat& seat) {
        if (seat.over) say_goodbye(host, seat);
        return seat.over;
    };
    host.seats.incoming.drop_if([&](Seat& seat) { return seat.unheard() && leave(seat); });  // nobody has heard of them
    if (host.seats.incoming.drop_if(leave)) {
        tell_live_sessions(host);
        notify_client(host, sentence::session_closed);
    }
    host.seats.outgoing.drop_if([&](Seat& seat) {
        if (!leave(seat)) return false;
        drop_pictures(host, seat.about());
        fanout_admin(host.programs, seat.user, event::SessionClosed{seat.session});
        notify_about(host, seat.about(), "Сеанс закрыт: ПК завершил сеанс или связь потеряна");
        return true;
    });
}

void lock_after_last_session(Host& host) {
    const bool served = host.seats.any_incoming(&Seat::let_in);
    if (!std::exchange(host.person.served, served) || served || !lock_on_end(host.cfg.state_dir)) return;
    host.on_pool([] { return platform::request_power(platform::PowerAction::lock); },
                 [](Host& host, const Result<platform::PowerOutcome>& locked) {
                     if (locked == platform::PowerOutcome::unconfirmed)
                         tell_client(host, lock_unconfirmed);
                     else if (locked)
                         tell_client(host, "ПК заблокирован после завершения сеанса");
                     else
                         tell_client(host, fmt::format("ПК не заблокирован после сеанса: {}", locked.error().text));
                 });
}

}  // namespace qz::host
