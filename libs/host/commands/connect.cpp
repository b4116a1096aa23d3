#include "host/commands/connect.h"

#include "diag/log.h"
#include "host/commands/commands.h"
#include "host/sessions/access.h"
#include "host/sessions/feeds.h"
#include "host/sessions/lan_mode.h"
#include "host/sessions/notices.h"
#include "host/sessions/opened.h"
#include "host/sessions/sent_away.h"
#include "host/sessions/session_lists.h"
#include "proto/pc_number.h"

namespace qz::host {

namespace {

namespace wire = proto::wire;
using Answer = Result<proto::Wire>;

void give_back(Host& host, const Answer& answer) {
    if (const auto* opened = answer ? std::get_if<wire::SessionOpened>(&*answer) : nullptr)
        decline(host, opened->session_id);
}

Task<> ask(Host& host, Called called, std::string name, std::shared_ptr<LocalAttempt> attempt, Inbox<Answer> answers) {
    const Instant start = Clock::now();
    const bool invited = !called.invitation.empty();
    auto answer = co_await (invited ? host.server.call(wire::InviteJoin{std::move(called.invitation)})
                                    : host.server.connect_named(called.number, std::move(name)));
    if (!invited)
        diag("дозвон {}: ответ сервера за {} мс", called.number,
             std::chrono::duration_cast<std::chrono::milliseconds>(elapsed(start)).count());
    if (attempt->cancelled)
        give_back(host, answer);
    else
        answers.push(std::move(answer));
}

// What the specialist reads when the server opened no session.
std::string why_not(const Host& host, const Answer& answer) {
    if (!answer && !host.server.connected())
        return "Сервер недоступен, по номеру не подключиться. Дождитесь восстановления связи или проверьте настройки "
               "сети";
    if (const auto* other = answer ? std::get_if<wire::ConnectElsewhere>(&*answer) : nullptr)
        return fmt::format("ПК на другом узле {}:{}", other->control_host, other->control_port);
    return refusal(answer, "Подключение не принято");
}

void opened(Host& host, const wire::SessionOpened& session, const Called& called, std::string name,
            const std::shared_ptr<LocalAttempt>& attempt) {
    const auto visit = open_visit(host, session, called.number, attempt->user, std::move(name));
    if (!visit) return notify_admin(host, attempt->user, visit.error().text);
    auto& seat = **visit;
    seat.video_in.wanted_screen = called.screen;
    host.book.begin(seat.session, called.number, attempt->user);
    const auto state = session.needs_allow      ? "Ждём разрешения"
                       : session.needs_password ? "Нужен пароль доступа на том ПК"
                                                : "Сеанс открыт";
    tell_attempt(host, attempt,
                 {seat.session, session.needs_allow, session.needs_password,
                  card(host, admin_title, fmt::format("{}\n{}", seat.label(), state))});
}

Task<> withdraw(Host& host, std::string session, std::uint64_t attempt, std::shared_ptr<Program> program) {
    const auto told = co_await host.server.hangup(std::move(session));
    program->send(event::AttemptState{attempt, told ? std::nullopt : std::optional(told.error().text)});
}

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

Task<> connect_over_server(Host& host, Called called, std::shared_ptr<LocalAttempt> attempt) {
    if (!called.number.empty()) host.book.give_up(called.number, attempt->user);
    const std::string name = host.account.name_of(attempt->user);

    Inbox<Answer> answers(host.loop, 1);
    attempt->on_cancel = [answers]() mutable { answers.close(); };
    host.tasks.spawn("connect", ask(host, {called.number, std::move(called.invitation), {}}, name, attempt, answers));
    const auto answer = co_await answers.pop();
    attempt->on_cancel = {};

    if (!answer) co_return;  // `ask` gives back what comes yet
    if (attempt->cancelled) co_return give_back(host, *answer);
    if (const auto* session = *answer ? std::get_if<wire::SessionOpened>(&**answer) : nullptr)
        opened(host, *session, called, name, attempt);
    else
        notify_admin(host, attempt->user, why_not(host, *answer));
}

Task<> run(Host& host, const HostCmd& from, command::JoinByInvite& wish) {
    cancel_dials(host, from.user());
    // People type it in groups, as they heard it.
    const auto& typed = wish.code.reveal();
    if (typed.find_first_not_of("0123456789- ") == typed.npos) wish.code = SecretText(proto::digits_of(typed));
    return connect_over_server(host, {{}, std::move(wish.code), {}}, from.new_attempt());
}

void run(Host& host, const HostCmd& from, command::CancelAttempt&) {
    const auto number = from.attempt->number;
    const auto& session = from.attempt->session;  // empty before there is one
    retire_dial(host, session);
    host.book.clear_session(session);
    auto* seat = host.seats.outgoing.by_id(session);
    const bool by_server = seat && !seat->lan;
    if (seat) {
        seat->path.send_control(proto::control::HangUp{});
        drop_outgoing(host, session);
    }
    if (by_server)
        host.tasks.spawn("cancel", withdraw(host, session, number, from.program));
    else
        from.program->send(event::AttemptState{number, {}});
}

void run(Host& host, const HostCmd& from, command::Hangup& wish) {
    // It ended with another one, or before this service began.
    if (!retire_dial(host, wish.session) && !host.seats.by_session(wish.session))
        host.control(from.user(),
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
