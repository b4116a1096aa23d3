// What the people at this PC answer when a session asks them: the person here whether a specialist may come in, the
// specialist for the password and the code of the other PC.
#include "base/text.h"
#include "diag/log.h"
#include "host/commands/commands.h"
#include "host/commands/hand_out.h"
#include "host/sessions/access.h"
#include "host/sessions/notices.h"
#include "host/sessions/sent_away.h"
#include "host/sessions/session_lists.h"
#include "host/sessions/terminal_and_tunnels.h"
#include "state/policies.h"

namespace qz::host {

namespace {

namespace control = proto::control;

Seat* asking(Host& host, std::string_view request) {
    auto* seat = host.seats.incoming.by_id(request);
    return seat && pending_consent(*seat) ? seat : nullptr;
}

// An answer that comes too late, or after another one, changes nothing.
void answer(Host& host, const std::string& request, bool allow, auto allowed) {
    if (auto* seat = asking(host, request)) {
        const bool by_person = allow || elapsed(seat->guest.asked_at) < declined_unread;
        if (allow) {
            if (const auto device = seat->device()) call_back(host, *device);
            seat->guest.allowed = allowed;
            admit(host, *seat, allowed(host.cfg.state_dir));
        } else {
            if (seat->guest.to_password && by_person) send_away(host, *seat);
            turn_out(*seat, by_person ? "в подключении отказано" : nobody_answered);
        }
        const bool is_in = seat->let_in();  // others may have taken the last place
        tell_consent(host, *seat, is_in);
        diag("ответ на запрос {}: {}", seat->short_key(), is_in ? "разрешено" : "отказано");
        if (by_person && is_in == allow)
            fanout_here(host.programs, event::Notice{card(host, client_title, allow ? "Разрешено" : "Отказано")});
    }
    announce_live_sessions(host);
}

bool asks_for_code(const Seat* seat) { return seat && seat->visit.stage == Visit::wants_code && !seat->over; }

// The user's newest session whose PC asked for the code.
Seat* any_that_asks_for_code(Host& host, const HostCmd& from) {
    Seat* newest = nullptr;
    for (auto& seat : host.seats.outgoing)
        if (asks_for_code(&seat) && from.program->may_see(seat.user)) newest = &seat;
    return newest;
}

}  // namespace

void run(Host& host, const HostCmd&, command::ConsentReply& wish) {
    answer(host, wish.request, wish.allow, [](const auto& settings) { return level_profile(0, settings); });
}
void run(Host& host, const HostCmd&, command::ConsentAnswer& wish) {
    answer(host, wish.request, wish.allow,
           [level = wish.level](const auto& settings) { return level_profile(level, settings); });
}
void run(Host& host, const HostCmd&, command::ConsentMask& wish) {
    answer(host, wish.request, wish.allow,
           [mask = wish.mask](const auto& settings) { return consent_flags_profile(mask, settings); });
}

void run(Host& host, const HostCmd& from, command::TerminalConsent& wish) {
    auto* seat = host.seats.by_session(wish.session);
    if (!seat || seat->viewer() || !seat->terminal.is(wish.request)) return;
    const auto& who = from.program->identity;
    const auto answers = !wish.allow ? seat->terminal.revoke()
                         : who       ? seat->terminal.consent(wish.request, *who)
                                     : terminal::Messages();
    if (answers.empty()) return;  // the question has gone
    send_terminal(*seat, answers);
    alog(*seat, "Фоновое управление терминалом {}", wish.allow ? "разрешено" : "запрещено");
    // The window shows one such question, the newest.
    for (const auto& other : host.seats.incoming)
        if (const auto id = other.terminal.question())
            fanout_client(host.programs, event::TerminalAsk{other.session, *id});
}

void run(Host& host, const HostCmd&, command::Access& wish) {
    auto* seat = host.seats.outgoing.by_id(wish.session);
    if (!seat || seat->over) return;
    host.book.cache_access(*seat, wish.password);
    queue_bound_access(*seat, std::move(wish.password));
    flush_access_early(host, *seat);
}

void run(Host& host, const HostCmd& from, command::Factor& wish) {
    if (!longer_than(wish.code.reveal(), 3)) {
        tell_admin(host, from.user(), "Код короче 4 символов");
        return;
    }
    // No other PC may get to know it.
    auto* seat = seat_of(host, from);
    if (!asks_for_code(seat)) {
        if (send_code(host, from.user(), wish.code)) return;
        seat = from.scope ? nullptr : any_that_asks_for_code(host, from);
    }
    if (!seat) return;
    const proto::ControlMessage message = control::AccessCode{std::move(wish.code)};
    if (seat->usable() ? seat->path.send_control(message) : send_control_early(host, *seat, message))
        seat->visit.stage = Visit::wants_password;
}

}  // namespace qz::host
